import { api, botData } from './client';
import { loadConfig, loadSavedPlugins, saveConfig } from './config';
import { levelOfBits } from './levels';
import type { LiveState, ServerSource } from './server_source';
import { session } from './session';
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

interface Status {
  follows_log: boolean;
  hostname: string | null;
  map_name: string | null;
  game_type: string | null;
  max_clients: number | null;
}

interface Player {
  id: number; // 0 until the player is stored
  cid: string;
  guid: string;
  name: string;
  current_name: string | null;
  team: Team;
  score: number;
  ping: number;
  group_bits: bigint;
}

// Short, so that the live page notices a dead connection quickly.
const liveTimeout = 15_000;

async function live(): Promise<LiveState> {
  const [status, { players }] = await Promise.all([
    api.get<Status>('/server/status', {}, liveTimeout),
    api.get<{ players: Player[] }>('/players', {}, liveTimeout),
  ]);
  return {
    hostname: status.hostname,
    map: status.map_name,
    gameType: status.game_type,
    maxClients: status.max_clients,
    followsLog: status.follows_log,
    players: players.map(
      ({ id, cid, guid, name, current_name, team, score, ping, group_bits }) => ({
        cid,
        guid,
        name: current_name || name,
        team,
        score,
        ping,
        level: levelOfBits(group_bits),
        playerId: id || null,
      }),
    ),
  };
}

// Only administrators may read the configuration, which holds the plugins' settings.
async function pluginEntries(): Promise<PluginEntry[]> {
  if (session.get()?.user.role === 'admin') return (await loadConfig()).plugins;
  return (await api.get<{ plugins: PluginEntry[] }>('/plugins')).plugins;
}

// The API replaces the whole list, so saves run one after the other to keep each other's changes.
let lastPluginSave: Promise<unknown> = Promise.resolve();

function savePlugin(name: string, change: Partial<PluginEntry>) {
  const save = async () => {
    const plugins = await loadSavedPlugins();
    const index = plugins.findIndex((plugin) => plugin.name === name);
    if (index < 0) plugins.push({ name, enabled: true, ...change });
    else plugins[index] = { ...plugins[index], ...change };
    await saveConfig({ plugins });
  };
  return (lastPluginSave = lastPluginSave.then(save, save));
}

async function serverCfg(chosenPath?: string) {
  const path = chosenPath || (await loadConfig()).server.server_cfg_path;
  if (!path) return null;
  const file = await api.post<{ raw: string; checks: ConfigCheck[] }>('/config/server-cfg', {
    path,
  });
  return { path, contents: file.raw, checks: file.checks };
}

// The game server of this process. On a master only the history operations work.
export const standaloneSource: ServerSource = {
  serverId: null,

  live,
  say: (message) => api.post('/server/say', { message }),
  message: (cid, message) => api.post(`/players/${cid}/message`, { message }),
  kick: ({ cid, guid }, reason) => api.post(`/players/${cid}/kick`, { reason, guid }),
  ban: ({ cid, guid }, reason, duration) =>
    api.post(`/players/${cid}/ban`, { reason, duration, guid }),
  mute: (cid, reason) => api.post(`/players/${cid}/mute`, { reason }),
  unmute: (cid) => api.post(`/players/${cid}/unmute`),
  changeMap: (map) => api.post('/server/map', { map, action: 'change' }),
  setNextMap: (map) => api.post('/server/map', { map, action: 'setnext' }),

  rcon: async (command) =>
    (await api.post<{ response: string }>('/server/rcon', { command })).response,
  getCvar: (name) => api.get(`/server/cvar/${encodeURIComponent(name)}`),
  setCvar: (name, value) => api.put(`/server/cvar/${encodeURIComponent(name)}`, { value }),

  bans: async (limit) =>
    (await api.get<{ penalties: Penalty[] }>('/penalties', { limit })).penalties,
  chat: async (filter) =>
    (await api.get<{ messages: ChatMessage[] }>('/chat', { ...filter })).messages,

  installedMaps: () => api.get('/server/maps'),
  rescanMaps: () => api.post('/server/maps/refresh'),
  missingMaps: async (maps) =>
    (await api.post<{ missing: MissingMap[] }>('/server/maps/missing', { maps })).missing,
  importMap: (filename) => api.post('/server/maps/import', { filename }),
  async mapCycle() {
    const cycle = await api.get<{ cycle_name: string; maps: string[]; raw: string }>(
      '/server/mapcycle',
    );
    return { file: cycle.cycle_name, maps: cycle.maps, raw: cycle.raw };
  },
  saveMapCycle: (maps) => api.put('/server/mapcycle', { maps }),

  mapConfigs: async () => (await api.get<{ configs: MapConfig[] }>('/map-configs')).configs,
  saveMapConfig: (config) =>
    config.id ? api.put(`/map-configs/${config.id}`, config) : api.post('/map-configs', config),
  deleteMapConfig: (id) => api.delete(`/map-configs/${id}`),

  async plugins() {
    const [catalog, entries] = await Promise.all([
      api.get<{ plugins: PluginInfo[] }>('/plugins/catalog'),
      pluginEntries(),
    ]);
    return { catalog: catalog.plugins, entries };
  },
  savePlugin,

  serverCfg,
  saveServerCfg: (path, content) => api.post('/config/server-cfg/save', { path, content }),
  browse: (path) => api.post('/config/browse', { path }),
  checkGameLog: (path) => botData(api.post('/config/check-game-log', { path })),
};
