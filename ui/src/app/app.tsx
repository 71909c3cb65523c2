import { QueryClientProvider } from '@tanstack/react-query';
import { Suspense, lazy } from 'react';
import { Route, Router, Switch } from 'wouter';

import { queryClient, refreshQueries, useSetupStatus } from '../api/queries';
import { onUserChange, rejectedToken, session } from '../api/session';
import { useStore } from '../api/store';
import { CenteredPage } from '../components/page';
import { Loading, Notice, Query } from '../components/states';
import { Toasts } from '../components/toast';
import { useGuardedLocation } from '../components/unsaved_changes';
import { publicPages } from './areas';
import { ErrorBoundary } from './error_boundary';
import { Layout } from './layout';
import { SignInDialog, SignInPage } from './sign_in_page';

const SetupPage = lazy(() => import('../pages/accounts/setup_page'));

// Nothing that one user loaded may be shown to the next.
onUserChange(() =>
  queryClient.removeQueries({ predicate: (query) => query.queryKey[0] !== '/setup/status' }),
);

// A sign-in in one tab also ends the failures that the expired session caused in the others.
session.subscribe(refreshQueries);

export function App() {
  return (
    <QueryClientProvider client={queryClient}>
      <Router hook={useGuardedLocation}>
        <ErrorBoundary>
          <Suspense fallback={<Loading />}>
            <Switch>
              {publicPages.map(({ path, component: Component }) => (
                <Route key={path} path={path} nest>
                  <Component />
                </Route>
              ))}
              <Route component={SignedInPages} />
            </Switch>
          </Suspense>
        </ErrorBoundary>
      </Router>
      <Toasts />
    </QueryClientProvider>
  );
}

function SignedInPages() {
  const status = useSetupStatus();
  const current = useStore(session);
  const isExpired = useStore(rejectedToken) === current?.token;

  if (!status.data) {
    if (!status.error) return <Loading />;
    return (
      <CenteredPage title="Quorvane">
        <Query query={status}>{() => null}</Query>
      </CenteredPage>
    );
  }
  if (status.data.needs_setup === null) {
    return (
      <CenteredPage title="Quorvane">
        <Notice tone="danger">The database does not answer. Trying again…</Notice>
      </CenteredPage>
    );
  }
  if (status.data.needs_setup) return <SetupPage />;
  if (!current) return <SignInPage />;
  const { username } = current.user;
  return (
    <>
      <Layout key={username} />
      {isExpired && <SignInDialog username={username} />}
    </>
  );
}
