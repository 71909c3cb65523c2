import { api } from './client';
import { queryClient, useApiQuery } from './queries';
import { Store } from './store';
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

// A reason for a restart that says more than "settings were saved", or null. The layout shows it.
export const restartReason = new Store<string | null>(null);

// The reason whose notice the user has closed. The next save shows it again.
export const dismissedReason = new Store<string | null>(null);

// The configuration to edit. Secrets are masked; sending the mask back keeps the stored value.
export async function loadConfig(): Promise<Config> {
  const { config, saved } = await api.get<ConfigResponse>('/config');
  return saved ?? config;
}

const restartNeededKey = ['restart-needed'];

export async function saveConfig(change: ConfigChange) {
  await api.put('/config', change);
  dismissedReason.set(null);
  void queryClient.invalidateQueries({ queryKey: restartNeededKey });
}

// Compares the file with the running configuration.
function useConfigState() {
  return useApiQuery(restartNeededKey, () => api.get<ConfigResponse>('/config')).data;
}

export function useIsRestartNeeded(): boolean {
  return useConfigState()?.restart_needed ?? false;
}

// The origin of this interface after a restart. A proxy's does not contain the port.
export function useNextOrigin(): string {
  const { config, saved } = useConfigState() ?? {};
  if (!config || !saved) return location.origin;
  return location.origin.replace(`:${config.web.port}`, `:${saved.web.port}`);
}
