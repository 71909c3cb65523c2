import { api, botData, errorMessage } from './client';
import type { LiveState, ServerCfg, ServerSource } from './server_source';
import type {
  ChatMessage,
  ConfigCheck,
  MapConfig,
  MissingMap,
  Penalty,
  PluginEntry,
  PluginInfo,
  Team,
} from './types';

interface LiveStatus {
  hostname?: string;
  map?: string;
  game_type?: string;
  max_clients: number;
  extra?: { follows_log: boolean } | null; // null from an older bot
  players: {
    cid: string;
    name: string;
    guid?: string;
    team?: Team;
    score: number;
    ping: number;
    level?: number;
  }[];
}

// The payload of a bot's `Ok` response that carries a result.
interface Ok<T> {
  data: T;
}

async function live(base: string): Promise<LiveState> {
  const status = await botData<LiveStatus>(api.get(`${base}/live`));
  return {
    hostname: status.hostname ?? null,
    map: status.map ?? null,
    gameType: status.game_type ?? null,
    maxClients: status.max_clients || null,
    followsLog: status.extra?.follows_log ?? true,
    players: status.players.map(({ cid, name, guid, team, score, ping, level }) => ({
      cid,
      guid: guid ?? '',
      name,
      team: team ?? 'Unknown',
      score,
      ping,
      level: level ?? 0,
      playerId: null,
    })),
  };
}

async function serverCfg(base: string, chosenPath?: string): Promise<ServerCfg> {
  const parse = (path: string) =>
    botData<{ raw: string; checks: ConfigCheck[] }>(api.post(`${base}/parse-config`, { path }));
  if (chosenPath) {
    const { raw, checks } = await parse(chosenPath);
    return { path: chosenPath, contents: raw, checks };
  }
  const file = await botData<{ path: string; contents: string }>(api.get(`${base}/server-cfg`));
  // The bot may read its own server.cfg in places where it refuses to analyse one.
  const checks = await parse(file.path).then(
    (parsed) => parsed.checks,
    (error): ConfigCheck[] => [{ key: 'Checks', status: 'warning', message: errorMessage(error) }],
  );
  return { ...file, checks };
}

// A game server of a master. Most operations are relayed to the server's bot and take about 2 s.
export function managedSource(serverId: number): ServerSource {
  const base = `/servers/${serverId}`;
  const cvar = (name: string) => `${base}/cvar/${encodeURIComponent(name)}`;
  const mapConfig = (map: string) => `${base}/map-configs/by-name/${encodeURIComponent(map)}`;

  return {
    serverId,

    live: () => live(base),
    say: (message) => api.post(`${base}/say`, { message }),
    message: (cid, message) => api.post(`${base}/message`, { cid, message }),
    kick: ({ cid, guid }, reason) => api.post(`${base}/kick`, { cid, reason, guid }),
    ban: ({ cid, guid }, reason, duration_minutes) =>
      api.post(`${base}/ban`, { cid, reason, duration_minutes, guid }),
    mute: (cid) => api.post(`${base}/players/${cid}/mute`),
    unmute: (cid) => api.post(`${base}/players/${cid}/unmute`),
    changeMap: (map) => api.post(`${base}/map`, { map }),
    setNextMap: (map) => api.put(cvar('g_nextmap'), { value: map }),

    rcon: (command) => api.post(`${base}/rcon`, { command }).then(() => null),
    getCvar: async (name) =>
      (await botData<Ok<{ value: string; raw: string }>>(api.get(cvar(name)))).data,
    setCvar: (name, value) => api.put(cvar(name), { value }),

    bans: async (limit) =>
      (await api.get<{ penalties: Penalty[] }>(`${base}/penalties`, { limit })).penalties,
    chat: async ({ limit, before_id }) =>
      (await api.get<{ messages: ChatMessage[] }>(`${base}/chat`, { limit, before_id })).messages,

    installedMaps: () => api.get(`${base}/maps`),
    rescanMaps: () => api.post(`${base}/maps/refresh`),
    missingMaps: async (maps) =>
      (await api.post<{ missing: MissingMap[] }>(`${base}/maps/missing`, { maps })).missing,
    importMap: (filename) => api.post(`${base}/maps/import`, { filename }),
    async mapCycle() {
      const cycle = await botData<{ path?: string; maps: string[] }>(api.get(`${base}/mapcycle`));
      return { file: cycle.path ?? null, maps: cycle.maps };
    },
    saveMapCycle: (maps) => api.put(`${base}/mapcycle`, { maps }),

    mapConfigs: async () =>
      (await botData<{ entries: MapConfig[] }>(api.get(`${base}/map-configs`))).entries,
    saveMapConfig: (config) => api.post(`${base}/map-configs`, config),
    deleteMapConfig: (id) => api.delete(`${base}/map-configs/${id}`),
    ensureMapConfig: async (map) =>
      (await botData<Ok<{ config: MapConfig }>>(api.get(mapConfig(map)))).data.config,
    applyMapConfig: (map) => api.post(`${mapConfig(map)}/apply`),
    resetMapConfig: (map) => api.post(`${mapConfig(map)}/reset`),

    async plugins() {
      const list = await api.get<{ catalog: PluginInfo[]; plugins: PluginEntry[] }>(
        `${base}/plugins`,
      );
      return { catalog: list.catalog, entries: list.plugins };
    },
    savePlugin: (name, change) => api.put(`${base}/plugins/${encodeURIComponent(name)}`, change),

    serverCfg: (path) => serverCfg(base, path),
    saveServerCfg: (path, contents) => api.put(`${base}/server-cfg`, { path, contents }),
    browse: (path) => botData(api.post(`${base}/browse`, { path })),
    checkGameLog: (path) => botData(api.post(`${base}/check-game-log`, { path })),
  };
}
