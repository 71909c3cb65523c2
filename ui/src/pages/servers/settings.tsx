import { useLocation } from 'wouter';

import { api, botData } from '../../api/client';
import { isOnline } from '../../api/fleet';
import { ConfirmButton } from '../../components/confirm';
import { withoutColors } from '../../components/game_text';
import { Panel } from '../../components/page';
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
          onConfirm={() => api.delete(`/servers/${server.id}`)}
          success="The server was removed."
          onDone={() => navigate('~/servers')}
        >
          The bot, its database with all bans and statistics, and the game server with its maps and
          configuration are deleted from their host. This cannot be undone.
          {!isOnline(server) &&
            ' The bot is offline: unless a hub manages it, only its record on this master is deleted.'}
        </ConfirmButton>
      }
    >
      {null}
    </Panel>
  );
}
