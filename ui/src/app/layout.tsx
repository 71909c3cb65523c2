import { Suspense, useEffect, useState } from 'react';
import { Link, Redirect, Route, Switch, useLocation } from 'wouter';

import { useIsMaster, useSetupStatus } from '../api/queries';
import { useIsAdmin, useUser } from '../api/session';
import { IconButton } from '../components/button';
import { Icon } from '../components/icon';
import { NotFound } from '../components/page';
import { RemovalWarnings } from '../components/removal_warnings';
import { Loading } from '../components/states';
import { isWithin } from '../components/tabs';
import { type Area, visibleAreas } from './areas';
import { ErrorBoundary } from './error_boundary';
import { RestartNotice } from './restart';
import { signOut } from './sign_in_page';

// The navigation and the current area.
export function Layout() {
  const isAdmin = useIsAdmin();
  const areas = visibleAreas(useIsMaster(), isAdmin);
  return (
    <div className="layout">
      <a className="skip-link" href="#content">
        Skip to content
      </a>
      <Sidebar areas={areas} />
      <main id="content" tabIndex={-1}>
        {isAdmin && <RestartNotice />}
        {isAdmin && <RemovalWarnings />}
        <Switch>
          {areas.map(({ path, component: Component }) => (
            <Route key={path} path={path} nest>
              <ErrorBoundary key={path}>
                <Suspense fallback={<Loading />}>
                  <Component />
                </Suspense>
              </ErrorBoundary>
            </Route>
          ))}
          <Route path="/">
            <Redirect to={areas[0].path} replace />
          </Route>
          <Route component={NotFound} />
        </Switch>
      </main>
    </div>
  );
}

// On a phone this is a top bar whose menu opens on demand.
function Sidebar({ areas }: { areas: Area[] }) {
  const [location] = useLocation();
  const [isOpen, setIsOpen] = useState(false);
  const status = useSetupStatus().data;
  const user = useUser();
  useEffect(() => {
    scrollTo(0, 0);
  }, [location]);

  return (
    <header
      className="sidebar"
      data-open={isOpen}
      onKeyDown={(event) => event.key === 'Escape' && setIsOpen(false)}
    >
      <div className="brand">
        <img src="/icon.svg" alt="" width="30" height="30" />
        <div>
          <b>Quorvane</b>
          <small className="quiet">
            {status?.mode} {status?.version}
          </small>
        </div>
        <IconButton
          icon={isOpen ? 'close' : 'menu'}
          label="Menu"
          aria-expanded={isOpen}
          onClick={() => setIsOpen(!isOpen)}
        />
      </div>
      <div className="menu">
        <nav aria-label="Main">
          {areas.map(({ path, label, icon }) => (
            <Link
              key={path}
              to={path}
              aria-current={isWithin(location, path) ? 'page' : undefined}
              onClick={() => setIsOpen(false)}
            >
              <Icon name={icon} />
              {label}
            </Link>
          ))}
        </nav>
        <div className="signed-in">
          <div>
            <small className="quiet">Signed in as</small>
            <b>{user?.username}</b>
          </div>
          <IconButton icon="exit" label="Sign out" onClick={signOut} />
        </div>
      </div>
    </header>
  );
}
