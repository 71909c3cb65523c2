import { type RefObject, useRef, useState } from 'react';
import { useFormContext } from 'react-hook-form';

import { api, botData } from '../../api/client';
import { hasGameServer, isOnline } from '../../api/fleet';
import { useApiQuery, useGet } from '../../api/queries';
import { ActionButton, Button } from '../../components/button';
import { Dialog } from '../../components/dialog';
import { FieldGroup, SelectField, TextField } from '../../components/fields';
import { Form } from '../../components/form';
import { useIsMounted } from '../../components/is_mounted';
import { Panel } from '../../components/page';
import { Notice, Query } from '../../components/states';
import { Table } from '../../components/table';
import { ConnectionFields } from '../settings/connection_fields';
import { GameFileFields } from '../settings/game_file_fields';
import type { ServerProps } from './server_state';

interface BotConfig {
  address: string;
  port: number;
  rcon_password: string; // empty while the bot uses the settings of its own file
  game_log?: string | null;
  server_cfg_path?: string;
  rcon_ip?: string;
  rcon_port?: number;
  delay?: number;
  bot?: { bot_name?: string; bot_prefix?: string; log_level?: string };
  plugins?: unknown[];
}

interface StoredConfig {
  config: BotConfig | null;
}

// The bot keeps its value for an absent key, so a copy is stored for a cleared RCON address or port.
// One on loopback stays when the address is corrected: a hub chose it.
function isCopy(rconAddress?: string, address?: string) {
  return rconAddress === address && rconAddress !== '127.0.0.1';
}

function formValues({ server }: ServerProps, config: BotConfig | null) {
  const address = config?.address ?? server.address;
  return {
    address: address === '0.0.0.0' ? '' : address,
    port: config?.port || server.port || 27_960,
    rcon_password: config?.rcon_password ?? '',
    game_log: config?.game_log ?? '',
    server_cfg_path: config?.server_cfg_path ?? '',
    rcon_ip: isCopy(config?.rcon_ip, config?.address) ? '' : (config?.rcon_ip ?? ''),
    rcon_port: config?.rcon_port === config?.port ? null : (config?.rcon_port ?? null),
    delay: config?.delay ?? null,
    bot: {
      bot_name: config?.bot?.bot_name ?? '',
      bot_prefix: config?.bot?.bot_prefix ?? '', // has no field, but saving keeps it
      log_level: config?.bot?.log_level ?? '',
    },
  };
}

type Values = ReturnType<typeof formValues>;

function withoutBlanks(values: object) {
  return Object.fromEntries(Object.entries(values).filter(([, value]) => (value ?? '') !== ''));
}

export function Configuration({ server }: ServerProps) {
  const path = `/servers/${server.id}/config`;
  const save = async (edited: Partial<Values>) => {
    // The request replaces the whole configuration, including the plugins, which are edited elsewhere.
    const { config } = await api.get<StoredConfig>(path);
    const values = { ...formValues({ server }, config), ...edited };
    await api.put(path, {
      ...withoutBlanks({
        ...values,
        rcon_ip: values.rcon_ip || (config?.rcon_ip && values.address),
        rcon_port: values.rcon_port ?? (config?.rcon_port && values.port),
      }),
      bot: withoutBlanks(values.bot),
      plugins: config?.plugins,
    });
  };

  return (
    <Panel
      title="Configuration"
      description="The bot restarts when it receives a change. The game server keeps running."
      className="narrow"
    >
      <Query query={useGet<StoredConfig>(path)}>
        {({ config }) => (
          <Form
            values={formValues({ server }, config)}
            onSave={save}
            success="The configuration was saved."
            actions={isOnline(server) && <ImportButton server={server} />}
          >
            {!config?.rcon_password && hasGameServer(server) && (
              <Notice>
                This bot uses the settings in its own file, which the master cannot read. Saving
                replaces them, including the paths of the game log and server.cfg.
              </Notice>
            )}
            <ConfigFields />
          </Form>
        )}
      </Query>
    </Panel>
  );
}

function ConfigFields() {
  return (
    <>
      <ConnectionFields addressName="address" />
      <GameFileFields />
      <FieldGroup legend="Bot">
        <TextField name="bot.bot_name" label="Bot name" placeholder="Unchanged" />
        <SelectField
          name="bot.log_level"
          label="Log level"
          options={[{ value: '', label: 'Unchanged' }, 'error', 'warn', 'info', 'debug']}
        />
      </FieldGroup>
      <small className="quiet">These two values are stored but have no effect at present.</small>
    </>
  );
}

function ImportButton({ server }: ServerProps) {
  const [isOpen, setIsOpen] = useState(false);
  const importedPath = useRef('');
  return (
    <>
      <Button onClick={() => setIsOpen(true)}>Fill in from a server.cfg</Button>
      {isOpen && <ImportDialog {...{ server, importedPath }} onClose={() => setIsOpen(false)} />}
    </>
  );
}

interface ImportProps extends ServerProps {
  importedPath: RefObject<string>; // the file that was last copied into the form
  onClose: () => void;
}

// Lists the configuration files on the bot's host and copies one's settings into the form.
function ImportDialog({ server, importedPath, onClose }: ImportProps) {
  const form = useFormContext();
  const isMounted = useIsMounted();
  const chosenPath = useRef('');
  const base = `/servers/${server.id}`;
  const config = useGet<StoredConfig>(`${base}/config`).data?.config ?? null;
  const scan = useApiQuery([base, 'scan-configs'], () =>
    botData<{ files: { path: string }[] }>(api.post(`${base}/scan-configs`)),
  );

  const use = async (path: string) => {
    chosenPath.current = path;
    const { settings } = await botData<{ settings: BotConfig }>(
      api.post(`${base}/parse-config`, { path }),
    );
    // The user may have chosen another file or entered other settings since.
    if (!isMounted.current || chosenPath.current !== path) return;
    const { address, port, rcon_password, game_log } = settings;
    const found = { address, port, rcon_password, game_log, server_cfg_path: path };
    // With the port or log of another game server, the bot would act on the wrong players.
    const stored: Record<string, unknown> = formValues({ server }, config);
    const previousPath = importedPath.current || stored.server_cfg_path;
    if (previousPath && previousPath !== path) {
      const unknown = { port: null, rcon_port: null, rcon_password: '', game_log: '' };
      for (const [name, value] of Object.entries(unknown)) {
        const known = path === stored.server_cfg_path ? stored[name] : value;
        form.setValue(name, known, { shouldDirty: true });
      }
    }
    importedPath.current = path;
    for (const [name, value] of Object.entries(found)) {
      if (value && value !== '0.0.0.0') form.setValue(name, value, { shouldDirty: true });
    }
    onClose();
  };

  return (
    <Dialog title="Configuration files on the bot’s host" wide onClose={onClose}>
      <Query query={scan}>
        {({ files }) => (
          <Table
            label="Configuration files"
            rows={files}
            rowKey={(file) => file.path}
            empty="The usual folders contain no configuration file. Enter the settings yourself."
            columns={[
              { header: 'File', kind: 'main', cell: ({ path }) => <code>{path}</code> },
              {
                header: 'Actions',
                kind: 'actions',
                cell: ({ path }) => (
                  <ActionButton small aria-label={`Use ${path}`} action={() => use(path)}>
                    Use
                  </ActionButton>
                ),
              },
            ]}
          />
        )}
      </Query>
    </Dialog>
  );
}
