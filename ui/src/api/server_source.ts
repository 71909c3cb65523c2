import { createContext, useContext } from 'react';

import { type QueryOptions, useApiQuery, useIsMaster } from './queries';
import { standaloneSource } from './standalone_source';
import type {
  ChatMessage,
  ConfigCheck,
  DirectoryListing,
  GameLogCheck,
  InstalledMaps,
  MapConfig,
  MissingMap,
  Penalty,
  PluginEntry,
  PluginInfo,
  Team,
} from './types';

export interface LivePlayer {
  cid: string; // slot
  guid: string;
  name: string;
  team: Team;
  score: number;
  ping: number;
  level: number;
  playerId: number | null; // id in this process's store; null on a managed server
}

// The GUID keeps a kick or ban from hitting whoever has taken the slot since. It may be empty.
export type Target = Pick<LivePlayer, 'cid' | 'guid'>;

export interface LiveState {
  hostname: string | null;
  map: string | null;
  gameType: string | null;
  maxClients: number | null;
  followsLog: boolean; // false: the bot gets no events from the game
  players: LivePlayer[];
}

export interface ChatFilter {
  limit: number;
  before_id?: number;
  query?: string; // ignored by a managed server
  client_id?: number; // ignored by a managed server
}

export interface ServerCfg {
  path: string;
  contents: string;
  checks: ConfigCheck[];
}

// The operations on one game server. The Live, Console, History, Maps, Plugins and server.cfg pages
// use nothing else, so they serve both a standalone bot's server (standaloneSource) and a master's
// managed server (managedSource). An optional operation exists in only one of the two.
export interface ServerSource {
  // The id of a managed server, whose player ids and history belong to that server. Null for this
  // process's own server and store.
  serverId: number | null;

  live(): Promise<LiveState>;
  say(message: string): Promise<unknown>;
  message(cid: string, message: string): Promise<unknown>;
  kick(player: Target, reason?: string): Promise<unknown>;
  ban(player: Target, reason?: string, minutes?: number): Promise<unknown>; // permanent without minutes
  mute(cid: string, reason?: string): Promise<unknown>;
  unmute(cid: string): Promise<unknown>;
  changeMap(map: string): Promise<unknown>;
  setNextMap(map: string): Promise<unknown>;

  rcon(command: string): Promise<string | null>; // null: replies are not relayed
  getCvar(name: string): Promise<{ value: string; raw: string }>;
  setCvar(name: string, value: string): Promise<unknown>;

  // Newest first.
  bans(limit: number): Promise<Penalty[]>;
  chat(filter: ChatFilter): Promise<ChatMessage[]>;

  installedMaps(): Promise<InstalledMaps>;
  rescanMaps(): Promise<{ map_count: number }>;
  missingMaps(maps: string[]): Promise<MissingMap[]>;
  importMap(filename: string): Promise<unknown>;
  mapCycle(): Promise<{ file: string | null; maps: string[]; raw?: string }>;
  saveMapCycle(maps: string[]): Promise<unknown>;

  mapConfigs(): Promise<MapConfig[]>;
  saveMapConfig(config: MapConfig): Promise<unknown>;
  deleteMapConfig(id: number): Promise<unknown>;
  ensureMapConfig?(map: string): Promise<MapConfig>; // creates it from the default if necessary
  applyMapConfig?(map: string): Promise<unknown>;
  resetMapConfig?(map: string): Promise<unknown>;

  // A plugin without an entry is enabled and has its default settings.
  plugins(): Promise<{ catalog: PluginInfo[]; entries: PluginEntry[] }>;
  savePlugin(name: string, change: Partial<Omit<PluginEntry, 'name'>>): Promise<unknown>;

  // Without a path, the configured file; null when none is configured.
  serverCfg(path?: string): Promise<ServerCfg | null>;
  saveServerCfg(path: string, contents: string): Promise<unknown>;
  browse(path: string): Promise<DirectoryListing>;
  checkGameLog(path: string): Promise<GameLogCheck>;
}

// A managed server's pages are wrapped in <ServerSourceContext value={managedSource(id)}>.
export const ServerSourceContext = createContext<ServerSource>(standaloneSource);

export function useServerSource(): ServerSource {
  return useContext(ServerSourceContext);
}

// False on a master's own pages, where the source provides nothing but history.
export function useHasGameServer(): boolean {
  const isMaster = useIsMaster();
  return useServerSource().serverId !== null || !isMaster;
}

// A query that is cached per server.
export function useServerQuery<T>(
  key: unknown[],
  load: (source: ServerSource) => Promise<T>,
  options?: QueryOptions,
) {
  const source = useServerSource();
  return useApiQuery(['server', source.serverId, ...key], () => load(source), options);
}
