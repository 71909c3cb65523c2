import { type ReactNode, Suspense } from 'react';
import { Link, Redirect, Route, Switch, useLocation } from 'wouter';

import { NotFound } from './page';
import { Loading } from './states';

export interface Tab {
  path: string; // relative to the enclosing route, such as "/chat"
  label: string;
  content: ReactNode;
  hidden?: boolean;
}

export function isWithin(location: string, path: string): boolean {
  return location === path || location.startsWith(`${path}/`);
}

// Sub-pages with an address each. The first one is the default; their own routes are relative.
export function Tabs({ label, tabs }: { label: string; tabs: Tab[] }) {
  const [location] = useLocation();
  const shown = tabs.filter((tab) => !tab.hidden);
  return (
    <>
      {shown.length > 1 && (
        <nav className="tabs" aria-label={label}>
          {shown.map(({ path, label }) => (
            <Link key={path} to={path} aria-current={isWithin(location, path) ? 'page' : undefined}>
              {label}
            </Link>
          ))}
        </nav>
      )}
      <Switch>
        {shown.map(({ path, content }) => (
          <Route key={path} path={path} nest>
            <Suspense key={path} fallback={<Loading />}>
              {content}
            </Suspense>
          </Route>
        ))}
        <Route path="/">
          <Redirect to={shown[0].path} replace />
        </Route>
        <Route component={NotFound} />
      </Switch>
    </>
  );
}
