import { useGet } from './queries';

// The records of a master that more than one area uses.

export interface UpdateSettings {
  update_channel: string;
  update_interval: number; // seconds
  update_enabled: boolean;
}

export interface ManagedServer extends UpdateSettings {
  id: number;
  name: string;
  address: string;
  port: number; // 0 until the master holds a configuration for the bot
  status: string; // "online", "degraded" or "offline"
  current_map: string | null;
  player_count: number;
  max_clients: number;
  last_seen: string | null;
  version?: string;
  build_hash?: string;
}

export interface Hub extends UpdateSettings {
  id: number;
  name: string;
  address: string;
  last_seen: string | null;
  hub_version: string | null;
  build_hash: string | null;
}

export interface PlayerGroup {
  id: number;
  name: string;
  description: string;
}

// For queries that the master answers from its own store.
export const polling = { refetchInterval: 3_000 };

export function useServers() {
  return useGet<{ servers: ManagedServer[] }>('/servers', undefined, polling);
}

export function useHubs() {
  return useGet<Hub[]>('/hubs', undefined, polling);
}

export function usePlayerGroups() {
  return useGet<{ player_groups: PlayerGroup[] }>('/player-groups');
}

// The API's `online` stays true for a minute after a bot has disconnected; `status` changes at once.
export function isOnline(server: ManagedServer): boolean {
  return server.status !== 'offline';
}

// A bot reports a map once it has reached its game server.
export function hasReachedGame(server: ManagedServer): boolean {
  return Boolean(server.current_map);
}

export function hasAddress({ address, port }: ManagedServer): boolean {
  return port > 0 && address !== '' && address !== '0.0.0.0';
}

// A bot that is configured in its own file does not tell the master its address.
export function hasGameServer(server: ManagedServer): boolean {
  return hasAddress(server) || hasReachedGame(server);
}
