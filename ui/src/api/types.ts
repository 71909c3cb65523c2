// Records as the API sends them. Times are RFC 3339 strings. Types that only one area uses are
// declared in that area.

export type RunMode = 'standalone' | 'master' | 'client';

export interface SetupStatus {
  needs_setup: boolean | null; // null when the database does not answer
  mode: RunMode;
  version: string;
  started_at: string;
}

export interface Group {
  id: number;
  name: string;
  level: number;
}

export type Team = 'Unknown' | 'Free' | 'Spectator' | 'Red' | 'Blue';

export interface Penalty {
  id: number;
  penalty_type: 'Warning' | 'Notice' | 'Kick' | 'Ban' | 'TempBan' | 'Mute';
  client_id: number;
  admin_id: number | null; // a player, not a web account
  reason: string;
  inactive: boolean;
  time_add: string;
  time_expire: string | null;
}

export interface ChatMessage {
  id: number;
  client_id: number;
  client_name: string;
  channel: string;
  message: string;
  time_add: string;
}

export interface AuditEntry {
  id: number;
  admin_username: string;
  action: string;
  detail: string;
  created_at: string;
}

export interface PlayerStats {
  client_id: number;
  name: string;
  kills: number;
  deaths: number;
  ratio: number;
  skill: number;
  // The MySQL store does not report all of these.
  rounds?: number;
  assists?: number;
  teamkills?: number;
  suicides?: number;
  winstreak?: number;
}

export interface WeaponStats {
  name: string;
  kills: number;
  deaths: number;
}

export interface PlayerDetail {
  client: {
    id: number;
    cid: string | null;
    guid: string;
    name: string;
    auth: string | null;
    ip: string | null;
    group_bits: bigint;
    group_name: string | null;
    team: Team | null;
    time_add: string;
    last_visit: string | null;
  };
  aliases: { id: number; alias: string; num_used: number; time_edit: string }[];
  penalties: Penalty[];
  live?: {
    score: number;
    ping: number;
    current_name?: string;
    loadout?: { slot: string; name: string }[];
  };
}

export interface InstalledMaps {
  current_map: string | null;
  last_scan_at: string | null;
  last_scan_ok: boolean;
  last_scan_error: string | null;
  maps: { map_name: string; pk3_filename: string | null; pending_restart: boolean }[];
}

export interface MissingMap {
  map: string;
  repo_filename: string | null;
  repo_size: number | null;
}

// The settings that per-map configurations and their defaults share. Null or an empty string leaves
// the game's setting unchanged.
export interface MapSettings {
  map_name: string;
  gametype: string;
  supported_gametypes: string; // comma-separated; empty means all
  default_gametype: string | null;
  capturelimit: number | null;
  timelimit: number | null;
  fraglimit: number | null;
  g_gear: string;
  g_gravity: number | null;
  g_friendlyfire: number | null;
  g_teamdamage: number | null;
  g_suddendeath: number | null;
  g_followstrict: number | null;
  g_waverespawns: number | null;
  g_bombdefusetime: number | null;
  g_bombexplodetime: number | null;
  g_swaproles: number | null;
  g_maxrounds: number | null;
  g_matchmode: number | null;
  g_respawndelay: number | null;
  startmessage: string;
  skiprandom: number;
  bot: number;
  custom_commands: string; // only for administrators
}

export interface MapConfig extends MapSettings {
  id: number; // 0 until it is stored
  source: string; // "user", "auto" or "default_seed"
}

export interface SettingField {
  key: string;
  label: string;
  description: string;
  type: 'string' | 'integer' | 'number' | 'boolean' | 'select' | 'list' | 'table';
  default: unknown;
  options?: string[];
  step?: number;
}

export interface PluginInfo {
  name: string;
  label: string;
  description: string;
  schema: { fields: SettingField[] };
}

export interface PluginEntry {
  name: string;
  enabled: boolean;
  settings?: Record<string, unknown> | null;
}

export interface ConfigCheck {
  key: string;
  status: 'ok' | 'warning' | 'error' | 'info';
  message: string;
  fix_key?: string;
  fix_value?: string;
}

export interface DirectoryListing {
  path: string;
  parent?: string | null; // absent in a bot's listing
  entries: { name: string; is_dir: boolean; size: number }[];
}

export interface GameLogCheck {
  ok: boolean;
  message: string;
}
