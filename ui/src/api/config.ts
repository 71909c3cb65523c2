import { api } from './client';
import { queryClient, useApiQuery } from './queries';
import { Store, useStore } from './store';
import type { PluginEntry } from './types';

export type ConfigSection = Record<string, unknown>;

export interface Config {
  quorvane: ConfigSection & { database: string };
  server: ConfigSection & { server_cfg_path: string | null };
  web: ConfigSection;
  update: ConfigSection;
  map_repo: ConfigSection;
  plugins: PluginEntry[];
}

export type SectionName = Exclude<keyof Config, 'plugins'>;

// Sections are merged key by key; `plugins` is replaced as a whole.
export type ConfigChange = Partial<Record<SectionName, ConfigSection> & Pick<Config, 'plugins'>>;

interface ConfigResponse {
  config: Config; // as the process started with it
  saved: Config | null; // as it is in the file; null if the file does not load
  restart_needed: boolean;
}

export const updateChannels = ['production', 'beta', 'alpha', 'dev'];

// A reason for a restart that the configuration does not show, or null.
export const restartReason = new Store<string | null>(null);

// The reason whose notice the user has closed. The next save shows it again.
export const dismissedReason = new Store<string | null>(null);

// The configuration to edit. Secrets are masked; sending the mask back keeps the stored value.
export async function loadConfig(): Promise<Config> {
  const { config, saved } = await api.get<ConfigResponse>('/config');
  return saved ?? config;
}

// For replacing the whole list: that of the running process may be older.
export async function loadSavedPlugins(): Promise<PluginEntry[]> {
  const { saved } = await api.get<ConfigResponse>('/config');
  if (saved) return saved.plugins;
  throw new Error('The configuration file has an error, which the log names. Correct it first.');
}

const restartNeededKey = ['restart-needed'];

export async function saveConfig(change: ConfigChange) {
  await api.put('/config', change);
  dismissedReason.set(null);
  void queryClient.invalidateQueries({ queryKey: restartNeededKey });
}

// Compares the file with the running configuration. Polled, because a move to MySQL may finish long
// after a proxy has given up waiting for the answer.
function useConfigState() {
  const load = () => api.get<ConfigResponse>('/config');
  return useApiQuery(restartNeededKey, load, { refetchInterval: 60_000 }).data;
}

// Why a restart is needed, or null. The layout shows it.
export function useRestartReason(): string | null {
  const { config, saved, restart_needed } = useConfigState() ?? {};
  const otherReason = useStore(restartReason);
  if (config && saved && config.quorvane.database !== saved.quorvane.database) {
    return 'The next restart switches to another database. What is recorded until then, such as bans, stays in the present one.';
  }
  return otherReason ?? (restart_needed ? 'Saved settings need a restart.' : null);
}

// The origin of this interface after a restart. A proxy's does not contain the port.
export function useNextOrigin(): string {
  const { config, saved } = useConfigState() ?? {};
  if (!config || !saved) return location.origin;
  return location.origin.replace(`:${config.web.port}`, `:${saved.web.port}`);
}
