import { useEffect, useReducer, useRef, useState } from 'preact/hooks';

import { type Api, ApiError } from '../api';
import { type Connection, Feed, type GameEvent } from '../feed';
import { eventText } from './event_text';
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
  fromHere?: boolean; // written on this page
}

// With the name under which the player was known before it.
export type NamedEvent = GameEvent & { old_name: string | null };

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

// Who is in which slot as far as the events have told: the bot's own list runs ahead of them.
class Names {
  private readonly bySlot = new Map<number, string>();
  private isNew = true;

  // Takes over who was there when the feed began.
  begin(players: Player[]) {
    if (!this.isNew) return;
    this.isNew = false;
    for (const player of players) this.bySlot.set(Number(player.cid), displayName(player));
  }

  // The event with the names that belong to it: the bot has forgotten those who have left since.
  // Null when it tells nothing new: the game connects and names everybody anew at a new map.
  add(event: GameEvent): NamedEvent | null {
    const old_name = this.nameOf(event.client_id);
    const named = {
      ...event,
      old_name,
      client_name: event.client_name ?? old_name,
      target_name: event.target_name ?? this.nameOf(event.target_id),
    };
    const slot = event.client_id;
    if (slot === null) return named;
    switch (event.type) {
      case 'EVT_CLIENT_CONNECT':
        if (old_name !== null) return null;
        this.bySlot.set(slot, event.client_name ?? '');
        break;
      case 'EVT_CLIENT_NAME_CHANGE':
        if (old_name === event.data) return null;
        this.bySlot.set(slot, String(event.data));
        break;
      case 'EVT_CLIENT_DISCONNECT':
        this.bySlot.delete(slot);
        named.client_name = old_name ?? event.client_name; // another may have his slot by now
    }
    return named;
  }

  private nameOf(slot: number | null) {
    return slot === null ? null : (this.bySlot.get(slot) ?? null);
  }
}

export function displayName(player: Player) {
  return player.current_name ?? player.name;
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
    await api.post('/server/say', { message: text });
    const name = api.session.user.username;
    addChat({ time: Date.now() / 1000, name, text, to: 'all', fromHere: true });
  };

  return { connection, status, players, chat, events, say, retry: () => feed.current?.retry() };
}
