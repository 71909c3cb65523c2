import { type ComponentType, lazy } from 'react';

import type { IconName } from '../components/icon';

// A top-level part of the interface, loaded on demand. Its component is the default export of
// pages/<area>/index.tsx and handles every address below `path` with relative routes.
export interface Area {
  path: string;
  label: string;
  icon: IconName;
  component: ComponentType;
  only?: 'standalone' | 'master';
  adminOnly?: boolean;
}

// In navigation order. The first area that a user may see is the start page.
export const areas: Area[] = [
  {
    path: '/live',
    label: 'Live',
    icon: 'pulse',
    only: 'standalone',
    component: lazy(() => import('../pages/live')),
  },
  {
    path: '/console',
    label: 'Console',
    icon: 'terminal',
    only: 'standalone',
    component: lazy(() => import('../pages/console')),
  },
  {
    path: '/servers',
    label: 'Servers',
    icon: 'server',
    only: 'master',
    component: lazy(() => import('../pages/servers')),
  },
  {
    path: '/hubs',
    label: 'Hubs',
    icon: 'hub',
    only: 'master',
    adminOnly: true,
    component: lazy(() => import('../pages/hubs')),
  },
  {
    path: '/player-groups',
    label: 'Player groups',
    icon: 'shield',
    only: 'master',
    adminOnly: true,
    component: lazy(() => import('../pages/player_groups')),
  },
  {
    path: '/players',
    label: 'Players',
    icon: 'people',
    component: lazy(() => import('../pages/players')),
  },
  {
    path: '/history',
    label: 'History',
    icon: 'clock',
    component: lazy(() => import('../pages/history')),
  },
  {
    path: '/statistics',
    label: 'Statistics',
    icon: 'chart',
    only: 'standalone',
    component: lazy(() => import('../pages/statistics')),
  },
  { path: '/maps', label: 'Maps', icon: 'map', component: lazy(() => import('../pages/maps')) },
  {
    path: '/plugins',
    label: 'Plugins',
    icon: 'plug',
    component: lazy(() => import('../pages/plugins')),
  },
  {
    path: '/bug-reports',
    label: 'Bug reports',
    icon: 'bug',
    adminOnly: true,
    component: lazy(() => import('../pages/bug_reports')),
  },
  {
    path: '/settings',
    label: 'Settings',
    icon: 'sliders',
    adminOnly: true,
    component: lazy(() => import('../pages/settings')),
  },
  {
    path: '/accounts',
    label: 'Accounts',
    icon: 'key',
    component: lazy(() => import('../pages/accounts')),
  },
];

// Pages that need no sign-in. They are shown without the navigation.
export const publicPages: Pick<Area, 'path' | 'component'>[] = [
  { path: '/report-bug', component: lazy(() => import('../pages/bug_reports/public_form')) },
];

export function visibleAreas(isMaster: boolean, isAdmin: boolean): Area[] {
  const mode = isMaster ? 'master' : 'standalone';
  return areas.filter((area) => (area.only ?? mode) === mode && (isAdmin || !area.adminOnly));
}
