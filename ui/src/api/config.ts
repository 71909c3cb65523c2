import { api } from './client';
import { persistentStore } from './store';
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

// What the API sends in place of a secret. Sending it back keeps the stored value.
export const secretMask = '********';

// Why the process needs a restart, or null. The layout shows it with a restart button.
export const restartReason = persistentStore<string | null>('quorvane.restart', null);

// GET /config returns the values that the process started with. The changes saved since then are
// kept here and applied on top: otherwise forms would show old values, and saving one plugin would
// undo the previous save. They are dropped when `running` differs, which means a restart.
const savedChanges = persistentStore<{ running: string; change: ConfigChange } | null>(
  'quorvane.config-changes',
  null,
);

function merge<T extends ConfigChange>(base: T, change: ConfigChange): T {
  const merged: Record<string, unknown> = { ...base };
  for (const [name, value] of Object.entries(change)) {
    merged[name] = Array.isArray(value) ? value : { ...(merged[name] as object), ...value };
  }
  return merged as T;
}

// The new passwords of a change must not be written to the browser's storage.
function withoutSecrets(change: ConfigChange): ConfigChange {
  const hidden = structuredClone(change);
  if (hidden.server?.rcon_password) hidden.server.rcon_password = secretMask;
  if (hidden.web?.jwt_secret) hidden.web.jwt_secret = secretMask;
  if (typeof hidden.quorvane?.database === 'string') {
    hidden.quorvane.database = hidden.quorvane.database.replace(
      /^(mysql:\/\/[^:]*:).*@/,
      `$1${secretMask}@`,
    );
  }
  return hidden;
}

async function loadRunningConfig() {
  const { config } = await api.get<{ config: Config }>('/config');
  const running = JSON.stringify(config);
  const saved = savedChanges.get();
  if (saved && saved.running !== running) clearPendingChanges();
  return { config, running };
}

// The configuration as it is in the file, as far as this browser knows.
export async function loadConfig(): Promise<Config> {
  const { config } = await loadRunningConfig();
  return merge(config, savedChanges.get()?.change ?? {});
}

export async function saveConfig(change: ConfigChange) {
  const { running } = await loadRunningConfig();
  await api.put('/config', change);
  const earlier = savedChanges.get()?.change ?? {};
  savedChanges.set({ running, change: merge(earlier, withoutSecrets(change)) });
  restartReason.set('Saved settings need a restart.');
}

// To be called when the process has restarted.
export function clearPendingChanges() {
  savedChanges.set(null);
  restartReason.set(null);
}
