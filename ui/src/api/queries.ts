import { QueryClient, keepPreviousData, useQuery } from '@tanstack/react-query';

import { ApiError, type Params, api } from './client';
import type { Group, SetupStatus } from './types';

export const queryClient = new QueryClient({
  defaultOptions: {
    queries: {
      networkMode: 'always', // the bot may run on this machine while the browser is "offline"
      retry: (failures, error) => failures < 1 && error instanceof ApiError && error.status === 0,
    },
  },
});

// Reloads what is on screen and marks the rest as stale. Form, Confirm and ActionButton call this
// after every action, so pages need not track which action affects which query.
export function refreshQueries() {
  void queryClient.invalidateQueries();
}

export interface QueryOptions {
  enabled?: boolean;
  refetchInterval?: number | false; // milliseconds; paused while the tab is hidden
  keepPrevious?: boolean; // shows the previous result while the next page or search loads
}

export function useApiQuery<T>(key: unknown[], load: () => Promise<T>, options: QueryOptions = {}) {
  const { keepPrevious, ...rest } = options;
  return useQuery<T>({
    queryKey: key,
    queryFn: load,
    placeholderData: keepPrevious ? keepPreviousData : undefined,
    ...rest,
  });
}

export function useGet<T>(path: string, params?: Params, options?: QueryOptions) {
  return useApiQuery([path, params], () => api.get<T>(path, params), options);
}

export function useSetupStatus() {
  return useQuery({
    queryKey: ['/setup/status'],
    queryFn: () => api.get<SetupStatus>('/setup/status'),
    staleTime: 'static',
    refetchInterval: ({ state }) => (typeof state.data?.needs_setup === 'boolean' ? false : 3_000),
  });
}

export function useIsMaster(): boolean {
  return useSetupStatus().data?.mode === 'master';
}

// The admin groups, lowest level first. Empty while they load.
export function useGroups(): Group[] {
  const query = useQuery({
    queryKey: ['/groups'],
    queryFn: () => api.get<{ groups: Group[] }>('/groups'),
    staleTime: Infinity,
  });
  return query.data?.groups ?? [];
}
