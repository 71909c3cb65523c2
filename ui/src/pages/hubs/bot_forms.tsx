import { useRef, useState } from 'react';
import { useWatch } from 'react-hook-form';

import { api } from '../../api/client';
import type { ManagedServer } from '../../api/fleet';
import { Confirm } from '../../components/confirm';
import {
  Checkbox,
  CheckboxField,
  FieldGroup,
  NumberField,
  TextField,
} from '../../components/fields';
import { FormDialog } from '../../components/form';
import { withoutColors } from '../../components/game_text';
import { type RemovalResult, reportRemoval } from '../../components/removal_warnings';
import { Notice } from '../../components/states';
import {
  GameFields,
  type PortCheck,
  defaultGameSettings,
  installing,
  randomPassword,
} from '../servers/game_fields';
import { type HubResult, trackAction } from './hub_state';

export interface HubBot extends ManagedServer {
  slug: string; // names the bot's folders and services on the host
}

export interface BotDialogProps {
  hubId: number;
  bot: HubBot;
  sharesSlug: boolean; // with the record of another attempt to install the bot
  onClose: () => void;
}

export function botPath(hubId: number, bot: HubBot): string {
  return `/hubs/${hubId}/clients/${encodeURIComponent(bot.slug)}`;
}

function HubGameFields({ hubId, defaultName }: { hubId: number; defaultName?: string }) {
  const checkPort = async (requested: number): Promise<PortCheck> => {
    const { message, data } = await api.get<HubResult<{ suggested: number | null }>>(
      `/hubs/${hubId}/suggest-port`,
      { requested },
    );
    return { port: data.suggested ?? requested, isFree: data.suggested === requested, message };
  };
  return <GameFields checkPort={checkPort} defaultName={defaultName} />;
}

// An installation under an existing slug would replace that bot, so a taken one gets a number.
function unusedSlug(name: string, bots: HubBot[]): string {
  const words = withoutColors(name)
    .toLowerCase()
    .match(/[a-z0-9]+/g) ?? ['server'];
  const stem = words.join('-').slice(0, 32).replace(/-$/, '');
  let slug = stem;
  for (let number = 2; bots.some((bot) => bot.slug === slug); number++) slug = `${stem}-${number}`;
  return slug;
}

export function InstallBot({ hubId, onClose }: { hubId: number; onClose: () => void }) {
  const [values] = useState(() => ({
    ...defaultGameSettings,
    rcon_password: randomPassword(),
    server_name: '',
    withGame: true,
  }));
  const sentSlug = useRef('');
  const install = async ({ server_name, withGame, ...game }: typeof values) => {
    // Somebody else may have installed a server while the page was open.
    const { clients } = await api.get<{ clients: HubBot[] }>(`/hubs/${hubId}`);
    // An earlier attempt may have been carried out although its answer was lost.
    const sent = clients.find(({ slug }) => slug === sentSlug.current);
    if (sent) {
      const name = withoutColors(sent.name);
      throw new Error(`${name} is in the list by now. For another server, open this form again.`);
    }
    sentSlug.current = unusedSlug(server_name, clients);
    return trackAction(
      hubId,
      `Installation of ${withoutColors(server_name)}`,
      api.post(`/hubs/${hubId}/clients`, {
        slug: sentSlug.current,
        server_name,
        game_server: withGame ? { ...game, hostname: game.hostname || server_name } : undefined,
      }),
    );
  };

  return (
    <FormDialog
      title="Install a server"
      wide
      values={values}
      onSubmit={install}
      submitLabel="Install"
      onClose={onClose}
    >
      <TextField name="server_name" label="Name" hint="As this master lists it." required />
      <CheckboxField
        name="withGame"
        label="Install a game server with the bot"
        hint="For a game server that the hub did not install, use Servers > Add server instead."
      />
      <OptionalGameFields hubId={hubId} />
    </FormDialog>
  );
}

function OptionalGameFields({ hubId }: { hubId: number }) {
  const [withGame, name] = useWatch({ name: ['withGame', 'server_name'] });
  return withGame && <HubGameFields hubId={hubId} defaultName={name} />;
}

export function InstallGame({ hubId, bot, onClose }: BotDialogProps) {
  const [values] = useState(() => ({
    ...defaultGameSettings,
    hostname: bot.name,
    port: bot.port || defaultGameSettings.port,
    rcon_password: randomPassword(),
  }));
  return (
    <FormDialog
      title={`Install a game server for ${withoutColors(bot.name)}`}
      wide
      values={values}
      onSubmit={(params) =>
        installing(api.post<HubResult>(`/hubs/${hubId}/game-server`, { slug: bot.slug, params }))
      }
      submitLabel="Install"
      progress="The hub is installing the game. The download can take several minutes."
      success={({ message }) => message}
      onClose={onClose}
    >
      <Notice tone="warning">
        An existing server.cfg is renamed to server.cfg.old. The bot’s configuration does not
        change: enter the port and the RCON password there afterwards.
      </Notice>
      <HubGameFields hubId={hubId} />
    </FormDialog>
  );
}

export function Reconfigure({ hubId, bot, onClose }: BotDialogProps) {
  const name = withoutColors(bot.name);
  return (
    <FormDialog
      title={`Reconfigure ${name}`}
      values={{ port: bot.port, net_ip: '', extra_args: '' }}
      onSubmit={({ extra_args, ...body }) =>
        trackAction(
          hubId,
          `Reconfiguration of ${name}`,
          api.post(`${botPath(hubId, bot)}/reconfigure-game-server`, {
            ...body,
            extra_args: extra_args.match(/\S+/g) ?? [],
          }),
        )
      }
      submitLabel="Apply and restart"
      onClose={onClose}
    >
      <Notice tone="warning">
        The current listen address and extra arguments cannot be read back. What you enter here
        replaces them, also if it is empty. The restart disconnects all players.
      </Notice>
      <FieldGroup>
        <NumberField name="port" label="UDP port" required min={1} max={65_535} />
        <TextField name="net_ip" label="Listen address" placeholder="All addresses" />
      </FieldGroup>
      <TextField
        name="extra_args"
        label="Extra arguments"
        hint="Separated by spaces, such as +set sv_pure 0."
        className="monospace"
      />
    </FormDialog>
  );
}

export function RemoveBot({ hubId, bot, sharesSlug, onClose }: BotDialogProps) {
  const [removesData, setRemovesData] = useState(false);
  const name = withoutColors(bot.name).trim() || bot.slug;
  const remove = async () => {
    const result = await api.delete<RemovalResult | { action_id: string }>(botPath(hubId, bot), {
      remove_data: String(removesData),
      server_id: bot.id,
    });
    if (result && 'action_id' in result) await trackAction(hubId, `Removal of ${name}`, result);
    else reportRemoval(result, 'The record was deleted. Nothing was uninstalled.');
  };
  return (
    <Confirm
      danger
      title={`Remove ${name}?`}
      typedName={name}
      confirmLabel="Remove"
      onConfirm={remove}
      onClose={onClose}
    >
      <div className="stack">
        <p>
          The bot is stopped and removed from this master. Its game server is deleted with all maps
          and configuration files. This cannot be undone.
        </p>
        {sharesSlug && (
          <p>
            This bot was installed more than once and has several records. If it uses another one,
            only this record is deleted.
          </p>
        )}
        <Checkbox
          label="Also delete the bot’s database"
          hint="It holds the players, bans and statistics."
          checked={removesData}
          onChange={({ target }) => setRemovesData(target.checked)}
        />
      </div>
    </Confirm>
  );
}
