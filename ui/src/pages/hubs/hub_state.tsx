import { useQuery } from '@tanstack/react-query';
import { useEffect, useState } from 'react';

import { api, serverNow } from '../../api/client';
import type { Hub } from '../../api/fleet';
import { persistentStore, useStore } from '../../api/store';
import { Badge } from '../../components/states';

export interface HubResult<Data = undefined> {
  ok: boolean;
  message: string;
  data: Data;
}

interface ActionLog {
  events: { message: string; percent?: number; ts: string }[];
  result: HubResult<{ server_id?: number } | undefined> | null;
}

// By hub id, the latest long action that this browser started. The API cannot list them.
const trackedActions = persistentStore<Record<number, { id: string; title: string } | undefined>>(
  'quorvane.hub-actions',
  {},
);

export async function trackAction(
  hubId: number,
  title: string,
  request: Promise<unknown> | object,
) {
  const { action_id: id } = (await request) as { action_id: string };
  trackedActions.set({ ...trackedActions.get(), [hubId]: { id, title } });
}

export function forgetAction(hubId: number) {
  trackedActions.set({ ...trackedActions.get(), [hubId]: undefined });
}

export function useTrackedAction(hubId: number) {
  const action = useStore(trackedActions)[hubId];
  const log = useQuery({
    queryKey: ['hub-action', action?.id],
    queryFn: () => api.get<ActionLog>(`/hubs/${hubId}/actions/${action!.id}`),
    enabled: (query) => action !== undefined && !query.state.data?.result,
    refetchInterval: ({ state }) => (state.error ? 10_000 : 1_000),
  });
  return action && { title: action.title, log };
}

// More than two of the default heartbeat intervals of 30 s.
const silenceLimit = 70_000;

type State = 'Online' | 'Busy' | 'Offline';

// A hub's stored status never changes, and it sends no heartbeat while it runs an action.
export function useHubState(hub: Hub): State {
  // The record of a silent hub does not change, so nothing else would cause a new rendering.
  const [now, setNow] = useState(serverNow);
  useEffect(() => {
    const timer = setInterval(() => setNow(serverNow()), 2_000);
    return () => clearInterval(timer);
  }, []);

  const log = useTrackedAction(hub.id)?.log;
  if (log?.isSuccess && log.data.events.length > 0 && !log.data.result) return 'Busy';
  return hub.last_seen && now - Date.parse(hub.last_seen) < silenceLimit ? 'Online' : 'Offline';
}

const tones = { Online: 'success', Busy: 'info', Offline: 'danger' } as const;

export function HubState({ hub }: { hub: Hub }) {
  const state = useHubState(hub);
  return <Badge tone={tones[state]}>{state}</Badge>;
}
