import { type ReactNode, useState } from 'react';

import {
  type ManagedServer,
  hasAddress,
  hasGameServer,
  hasReachedGame,
  isOnline,
} from '../../api/fleet';
import { Time } from '../../components/format';
import { Panel } from '../../components/page';
import { Badge, Empty } from '../../components/states';

export interface ServerProps {
  server: ManagedServer;
}

export function ServerState({ server }: ServerProps) {
  if (!isOnline(server)) return <Badge tone="danger">Offline</Badge>;
  if (!hasGameServer(server)) return <Badge tone="warning">Waiting for configuration</Badge>;
  if (!hasReachedGame(server)) return <Badge tone="warning">Waiting for the game server</Badge>;
  if (server.status === 'degraded') return <Badge tone="warning">Degraded</Badge>;
  return <Badge tone="success">Online</Badge>;
}

export function LastSeen({ server }: ServerProps) {
  if (!server.last_seen) return 'never connected';
  return (
    <>
      last seen <Time value={server.last_seen} relative />
    </>
  );
}

export function serverAddress(server: ManagedServer): string {
  const { address, port } = server;
  if (!hasAddress(server))
    return hasReachedGame(server) ? 'Configured on its host' : 'Address unknown';
  return address.includes(':') ? `[${address}]:${port}` : `${address}:${port}`;
}

// Content whose requests would time out while the bot is offline. Once shown it stays, so that a
// restart of the bot does not discard what the user has typed.
export function NeedsBot({ server, children }: ServerProps & { children: ReactNode }) {
  const [wasOnline, setWasOnline] = useState(false);
  if (isOnline(server) && !wasOnline) setWasOnline(true);
  if (wasOnline) return children;
  return (
    <Panel>
      <Empty>This page needs the bot. It loads as soon as the bot is online again.</Empty>
    </Panel>
  );
}
