import { useEffect, useReducer, useRef, useState } from 'preact/hooks';

import { type Api, ApiError } from '../api';
import { type Connection, Feed, type GameEvent } from '../feed';
import { eventText } from './event_text';
import { type NamedEvent, Names } from './names';
import { runAlone } from './run_alone';

export interface ServerStatus {
  hostname: string | null;
  map_name: string | null;
  max_clients: number | null;
  error?: string; // in place of all the others, on a master
}

export interface Player {
  cid: string; // slot
  name: string;
  current_name: string | null;
  team: 'Unknown' | 'Free' | 'Spectator' | 'Red' | 'Blue';
  score: number;
  ping: number;
  group_bits: number; // 0 for a guest
  group_name: string | null;
}

export interface ChatLine {
  time: number; // UNIX seconds
  name: string;
  text: string;
  to: 'all' | 'team';
  sending?: Promise<unknown>; // for a line written on this page
}

type Numbered<T> = T & { key: number };

const keptLines = 300;
const refreshEvery = 5_000;

// After these the table of players is out of date.
const rosterEvents = new Set([
  'EVT_CLIENT_AUTH',
  'EVT_CLIENT_CONNECT',
  'EVT_CLIENT_DISCONNECT',
  'EVT_CLIENT_NAME_CHANGE',
  'EVT_CLIENT_TEAM_CHANGE',
  'EVT_GAME_MAP_CHANGE',
]);

// The latest of something that goes on without end, oldest first.
function useLog<T>() {
  return useReducer<Numbered<T>[], T>(
    (lines, line) => [
      ...lines.slice(1 - keptLines),
      { ...line, key: (lines[lines.length - 1]?.key ?? 0) + 1 },
    ],
    [],
  );
}

// What happens on the game server, as it happens.
export function useLive(api: Api) {
  const [connection, setConnection] = useState<Connection>('opening');
  const [status, setStatus] = useState<ServerStatus | null>(null);
  const [players, setPlayers] = useState<Player[] | null>(null); // null: not known yet
  const [chat, addChat] = useLog<ChatLine>();
  const [events, addEvent] = useLog<NamedEvent>();
  const feed = useRef<Feed>();

  useEffect(() => {
    let names = new Names();
    let timer = 0;

    const refresh = runAlone(async () => {
      try {
        const [status, { players }] = await Promise.all([
          api.get<ServerStatus>('/server/status'),
          api.get<{ players: Player[] }>('/players'),
        ]);
        setStatus(status);
        setPlayers(players);
        names.begin(players);
      } catch (error) {
        if (error instanceof ApiError && error.status === 0) feed.current?.drop();
      }
    });

    const take = (event: GameEvent) => {
      if (rosterEvents.has(event.type)) refresh();
      const named = names.add(event);
      if (named === null) return;
      const isTeamChat = event.type === 'EVT_CLIENT_TEAM_SAY';
      if (isTeamChat || event.type === 'EVT_CLIENT_SAY') {
        addChat({
          time: event.time,
          name: named.client_name ?? '',
          text: String(event.data),
          to: isTeamChat ? 'team' : 'all',
        });
      } else if (eventText(named) !== null) {
        addEvent(named);
      }
    };

    feed.current = new Feed(api, take, (connection) => {
      setConnection(connection);
      clearInterval(timer);
      if (connection === 'open') {
        names = new Names();
        refresh();
        timer = setInterval(refresh, refreshEvery);
      }
    });
    return () => {
      clearInterval(timer);
      feed.current?.close();
    };
  }, [api]);

  const say = async (text: string) => {
    const sending = api.post('/server/say', { message: text });
    const name = api.session.user.username;
    addChat({ time: Date.now() / 1000, name, text, to: 'all', sending });
    await sending;
  };

  return { connection, status, players, chat, events, say, retry: () => feed.current?.retry() };
}
