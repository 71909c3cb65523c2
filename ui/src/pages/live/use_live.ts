import { useEffect, useEffectEvent, useReducer, useRef, useState } from 'react';

import { ApiError } from '../../api/client';
import { Feed, type FeedState, type GameEvent } from '../../api/feed';
import { type ServerSource, useServerQuery, useServerSource } from '../../api/server_source';
import { eventText } from './event_text';
import { type NamedEvent, SlotNames } from './slot_names';

export interface ChatLine {
  time: number; // UNIX seconds
  name: string;
  text: string;
  isTeamChat: boolean;
}

export const pollInterval = 4_000;
const maximumLines = 300;
const refreshDelay = 250; // collects a burst of events into one refresh

// Events that change the player list.
const rosterEvents = new Set([
  'EVT_CLIENT_AUTH',
  'EVT_CLIENT_CONNECT',
  'EVT_CLIENT_DISCONNECT',
  'EVT_CLIENT_NAME_CHANGE',
  'EVT_CLIENT_TEAM_CHANGE',
  'EVT_GAME_MAP_CHANGE',
]);

// A list that keeps its most recent entries, oldest first, and gives each a key.
export function useRecent<T>() {
  return useReducer(
    (entries: (T & { key: number })[], entry: T) => [
      ...entries.slice(1 - maximumLines),
      { ...entry, key: (entries.at(-1)?.key ?? 0) + 1 },
    ],
    [],
  );
}

// Why the bot cannot query the game server, or null. Every server knows its map name, so an empty
// reply is an RCON time-out. A standalone bot reports its errors with status 500 and a managed one
// with 200; other errors say nothing about the game server.
async function rconProblem(source: ServerSource): Promise<string | null> {
  try {
    return (await source.getCvar('mapname')).raw === '' ? 'no reply' : null;
  } catch (error) {
    return error instanceof ApiError && [200, 500].includes(error.status) ? error.message : null;
  }
}

// While there is a problem, the bot's player list is stale. One failure is tolerated, because
// replies are late while a map loads.
function useRconProblem(enabled: boolean): string | null {
  const probe = useServerQuery(
    ['rcon-problem'],
    async (source) => (await rconProblem(source)) && rconProblem(source),
    { enabled, refetchInterval: 2 * pollInterval },
  );
  return enabled ? (probe.data ?? null) : null;
}

export type Live = ReturnType<typeof useLive>;

// Polls the server's state. For a standalone bot the live feed adds chat and events, and triggers
// immediate refreshes.
export function useLive(isOffline: boolean) {
  const hasFeed = useServerSource().serverId === null;
  const state = useServerQuery(['live'], (source) => source.live(), {
    enabled: !isOffline,
    refetchInterval: pollInterval,
  });
  const [feedState, setFeedState] = useState<FeedState>('connecting');
  const [chat, addChat] = useRecent<ChatLine>();
  const [events, addEvent] = useRecent<NamedEvent>();
  const feed = useRef<Feed>(null);
  const names = useRef(new SlotNames());
  const refreshTimer = useRef(0);

  const onEvent = useEffectEvent((event: GameEvent) => {
    if (rosterEvents.has(event.type)) {
      clearTimeout(refreshTimer.current);
      refreshTimer.current = setTimeout(state.refetch, refreshDelay);
    }
    const named = names.current.resolve(event);
    if (named === null) return;
    const isTeamChat = event.type === 'EVT_CLIENT_TEAM_SAY';
    if (isTeamChat || event.type === 'EVT_CLIENT_SAY') {
      addChat({
        time: event.time,
        name: named.client_name ?? '',
        text: String(event.data),
        isTeamChat,
      });
    } else if (eventText(named) !== null) {
      addEvent(named);
    }
  });

  const onFeedState = useEffectEvent(async (next: FeedState) => {
    setFeedState(next);
    if (next !== 'open') return;
    const current = (names.current = new SlotNames());
    current.seed((await state.refetch()).data?.players ?? []);
  });

  useEffect(() => {
    if (!hasFeed) return;
    const opened = (feed.current = new Feed(
      (event) => onEvent(event),
      (next) => onFeedState(next),
    ));
    return () => {
      clearTimeout(refreshTimer.current);
      opened.close();
    };
  }, [hasFeed]);

  const isUnreachable = state.error instanceof ApiError && state.error.status === 0;
  useEffect(() => {
    if (isUnreachable) feed.current?.drop();
    else feed.current?.reconnectNow();
  }, [isUnreachable]);

  const gameProblem = useRconProblem(!isOffline && state.isSuccess);
  return { state, feedState, gameProblem, chat, events, retry: () => void state.refetch() };
}
