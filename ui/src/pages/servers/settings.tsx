import { useLocation } from 'wouter';

import { api, botData } from '../../api/client';
import { hasGameServer, isOnline } from '../../api/fleet';
import { ConfirmButton } from '../../components/confirm';
import { withoutColors } from '../../components/game_text';
import { Panel } from '../../components/page';
import { type RemovalResult, reportRemoval } from '../../components/removal_warnings';
import { Tabs } from '../../components/tabs';
import { ServerCfgPage } from '../settings/server_cfg';
import { Configuration } from './configuration';
import { Installation } from './installation';
import { NeedsBot, type ServerProps } from './server_state';
import { UpdateSettingsForm, VersionPanel } from './updates';

export default function Settings({ server }: ServerProps) {
  return (
    <Tabs
      label="Server settings"
      tabs={[
        {
          path: '/configuration',
          label: 'Configuration',
          content: <Configuration server={server} />,
        },
        {
          path: '/server-cfg',
          label: 'server.cfg',
          content: (
            <NeedsBot server={server}>
              <ServerCfgPage />
            </NeedsBot>
          ),
        },
        {
          path: '/game-server',
          label: 'Game server',
          content: (
            <NeedsBot server={server}>
              <Installation server={server} />
            </NeedsBot>
          ),
        },
        { path: '/bot', label: 'Bot', content: <Bot server={server} /> },
      ]}
    />
  );
}

function Bot({ server }: ServerProps) {
  const base = `/servers/${server.id}`;
  const update = async () => {
    const { target_version } = await botData<{ target_version?: string }>(
      api.post(`${base}/force-update`),
    );
    return target_version ? `The bot is installing ${target_version}.` : 'The bot is up to date.';
  };
  return (
    <>
      <VersionPanel
        subject="bot"
        base={base}
        version={server.version}
        build={server.build_hash}
        isOnline={isOnline(server)}
        update={update}
      />
      <UpdateSettingsForm base={base} settings={server} />
      <Removal server={server} />
    </>
  );
}

function Removal({ server }: ServerProps) {
  const [, navigate] = useLocation();
  const name = withoutColors(server.name).trim() || `server ${server.id}`;
  return (
    <Panel
      title="Remove this server"
      description="Uninstalls the bot and its game server."
      className="narrow destructive"
      actions={
        <ConfirmButton
          danger
          label="Remove server"
          title={`Remove ${name}?`}
          typedName={name}
          confirmLabel="Remove server"
          progress="Uninstalling. This can take a minute."
          onConfirm={() => api.delete<RemovalResult>(`/servers/${server.id}`)}
          onDone={(result) => {
            // An offline record may be one that no installed bot uses; its host is not told.
            const told = isOnline(server) ? ', and its host was told to uninstall it' : '';
            reportRemoval(result, `The server’s record was deleted${told}.`);
            navigate('~/servers');
          }}
        >
          <div className="stack">
            <p>
              The bot, its database with all bans and statistics, and the game server with its maps
              and configuration are deleted from their host. This cannot be undone.
            </p>
            {!isOnline(server) && (
              <p>
                The bot is offline. Only its record on this master is deleted if no hub manages it,
                or if the hub’s bot uses the record of another attempt to install it.
              </p>
            )}
            <p>
              {isOnline(server) && !hasGameServer(server) ? (
                'The bot still waits for its configuration. Unless a hub manages it, it'
              ) : (
                <>
                  A bot that was installed with <code>--user</code>
                </>
              )}{' '}
              cannot remove itself: first run <code>sudo uninstall-qv.sh quorvane-client-NAME</code>{' '}
              on its host.
            </p>
          </div>
        </ConfirmButton>
      }
    >
      {null}
    </Panel>
  );
}
