import { lazy, useMemo, useState } from 'react';
import { Link } from 'wouter';

import { type ManagedServer, hasGameServer, isOnline, polling } from '../../api/fleet';
import { managedSource } from '../../api/managed_source';
import { useGet } from '../../api/queries';
import { ServerSourceContext } from '../../api/server_source';
import { useIsAdmin } from '../../api/session';
import { Page, Panel } from '../../components/page';
import { Empty, Notice, Query } from '../../components/states';
import { Tabs } from '../../components/tabs';
import { LastSeen, NeedsBot, type ServerProps, ServerState, serverAddress } from './server_state';

const LivePage = lazy(() => import('../live'));
const ConsolePage = lazy(() => import('../console'));
const HistoryPage = lazy(() => import('../history'));
const MapsPage = lazy(() => import('../maps'));
const PluginsPage = lazy(() => import('../plugins'));
const Users = lazy(() => import('./users'));
const Settings = lazy(() => import('./settings'));

export function ServerPage({ id }: { id: number }) {
  const query = useGet<ManagedServer>(`/servers/${id}`, undefined, polling);
  const source = useMemo(() => managedSource(id), [id]);
  const server = query.data;

  return (
    <Page
      title={server?.name ?? 'Server'}
      back={{ to: '~/servers', label: 'Servers' }}
      subtitle={
        server && (
          <>
            <ServerState server={server} /> {serverAddress(server)}
          </>
        )
      }
    >
      <ServerSourceContext value={source}>
        <Query query={query}>{(server) => <ServerTabs server={server} />}</Query>
      </ServerSourceContext>
    </Page>
  );
}

function ServerTabs({ server }: ServerProps) {
  const hidden = !useIsAdmin();
  return (
    <>
      {!isOnline(server) && (
        <Notice tone="danger">
          The bot is offline (<LastSeen server={server} />
          ). Changes to its configuration, plugins and player groups reach it when it is back.
        </Notice>
      )}
      <Tabs
        label="Server"
        tabs={[
          { path: '/live', label: 'Live', content: <Live server={server} /> },
          {
            path: '/console',
            label: 'Console',
            content: (
              <NeedsBot server={server}>
                <ConsolePage />
              </NeedsBot>
            ),
          },
          { path: '/history', label: 'History', content: <HistoryPage /> },
          {
            path: '/maps',
            label: 'Maps',
            content: (
              <NeedsBot server={server}>
                <MapsPage />
              </NeedsBot>
            ),
          },
          { path: '/plugins', label: 'Plugins', content: <PluginsPage />, hidden },
          { path: '/users', label: 'Users', content: <Users server={server} />, hidden },
          { path: '/settings', label: 'Settings', content: <Settings server={server} />, hidden },
        ]}
      />
    </>
  );
}

// Once shown, the live page stays. A command that the bot does not confirm also marks the bot as
// offline, which must not close the dialog that shows the failure.
function Live({ server }: ServerProps) {
  const isAdmin = useIsAdmin();
  const [isShown, setIsShown] = useState(false);
  if (isOnline(server) && hasGameServer(server) && !isShown) setIsShown(true);
  if (isShown) return <LivePage isOffline={!isOnline(server)} />;
  const settings = `~/servers/${server.id}/settings`;
  return (
    <Panel>
      {!isOnline(server) ? (
        <Empty>Players and chat appear here as soon as the bot is online again.</Empty>
      ) : (
        <Empty>
          This bot waits for its configuration: it has no game server yet, or has not reached the
          one in its own file.{' '}
          {isAdmin && (
            <>
              <Link to={`${settings}/game-server`}>Install one</Link> on its host, or{' '}
              <Link to={`${settings}/configuration`}>connect an existing one</Link>.
            </>
          )}
        </Empty>
      )}
    </Panel>
  );
}
