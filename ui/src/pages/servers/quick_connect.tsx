import { useState } from 'react';
import { useWatch } from 'react-hook-form';
import { Link } from 'wouter';

import { api } from '../../api/client';
import type { Config } from '../../api/config';
import { useHubs, useServers } from '../../api/fleet';
import { useGet } from '../../api/queries';
import { ActionButton } from '../../components/button';
import { FieldGroup, SelectField, TextField } from '../../components/fields';
import { Form } from '../../components/form';
import { Time } from '../../components/format';
import { GameText } from '../../components/game_text';
import { CopyableText } from '../../components/output';
import { Page, Panel } from '../../components/page';
import { Notice, Query } from '../../components/states';

type Kind = 'client' | 'hub';

interface Key {
  token: string;
  expires_at: string;
}

const texts = {
  client: {
    title: 'Add a server',
    back: { to: '~/servers', label: 'Servers' },
    description:
      'Installs one bot on a host. For an existing game server, replace --add-urt in the command with --user GAME_USER, the user that runs it.',
  },
  hub: {
    title: 'Add a hub',
    back: { to: '~/hubs', label: 'Hubs' },
    description:
      'Installs a hub on a host. You then install bots and game servers on it from here.',
  },
};

const validities = [
  { value: 30, label: '30 minutes' },
  { value: 120, label: '2 hours' },
  { value: 1_440, label: '1 day' },
];

function shellWord(text: string): string {
  return /^[\w.:/-]+$/.test(text) ? text : `'${text.replaceAll("'", `'\\''`)}'`;
}

// The default update URL is a placeholder in the reserved domain "invalid".
function hasUpdateServer(url: string): boolean {
  return !/^$|^\w+:\/\/[^/]*\.invalid(?:[:/]|$)/.test(url);
}

// Without the key: every user of the host can read the arguments of a running command.
function installCommand(kind: Kind, updateUrl: string, master: string, name: string) {
  const options = [kind, '--master', master];
  if (name) options.push('--name', name);
  if (kind === 'client') options.push('--add-urt');
  const words = options.map(shellWord).join(' ');
  if (!hasUpdateServer(updateUrl)) {
    return `sudo packaging/install-qv.sh ${words} --executable ./quorvane`;
  }
  const script = shellWord(`${updateUrl.replace(/\/+$/, '')}/install-qv.sh`);
  return `curl -fsSL ${script} | sudo bash -s -- ${words}`;
}

export function QuickConnect({ kind }: { kind: Kind }) {
  const { title, back, description } = texts[kind];
  const config = useGet<{ config: Config }>('/config');
  const [key, setKey] = useState<Key | null>(null);
  const revoke = async () => {
    await api.post('/pairing/disable');
    setKey(null);
  };

  return (
    <Page title={title} back={back}>
      <Panel title="Quick-connect" description={description} className="narrow">
        <Query query={config}>
          {({ config }) => (
            <Form
              values={{ name: '', master: location.origin, expiry_minutes: 30 }}
              onSubmit={({ expiry_minutes }) =>
                api.post<Key>('/pairing/enable', { expiry_minutes })
              }
              onDone={setKey}
              submitLabel={key ? 'Create a new key' : 'Create install command'}
              transient
              actions={
                <ActionButton action={revoke} success="No key is valid any more.">
                  Revoke key
                </ActionButton>
              }
            >
              <FieldGroup>
                <TextField name="name" label="Name" hint="The host’s name if left empty." />
                <TextField
                  name="master"
                  label="Address of this master"
                  hint="As the new host reaches it."
                  type="url"
                  required
                />
                <SelectField
                  name="expiry_minutes"
                  label="Key is valid for"
                  hint="It replaces any earlier key."
                  options={validities}
                />
              </FieldGroup>
              {key && (
                <Command kind={kind} pairingKey={key} updateUrl={String(config.update.url)} />
              )}
            </Form>
          )}
        </Query>
      </Panel>
      <Arrivals />
    </Page>
  );
}

function Command(props: { kind: Kind; pairingKey: Key; updateUrl: string }) {
  const { kind, pairingKey, updateUrl } = props;
  const [name, master]: string[] = useWatch({ name: ['name', 'master'] });
  return (
    <>
      {/\/\/(localhost|127\.[\d.]+|\[::1\])(:|\/|$)/.test(master) && (
        <Notice tone="warning">
          This address only works on the master’s own host. For another host, change it above.
        </Notice>
      )}
      {hasUpdateServer(updateUrl) ? (
        <p>Run this on the new host:</p>
      ) : (
        <p>
          No update server is configured. Copy the <code>packaging</code> folder and the{' '}
          <code>quorvane</code> executable to the new host, and run this there:
        </p>
      )}
      <CopyableText
        label="Install command"
        text={installCommand(kind, updateUrl, master.trim(), name.trim())}
      />
      <p>Paste this key when the installer asks for it:</p>
      <CopyableText label="Quick-connect key" text={pairingKey.token} />
      <small className="quiet">
        Anyone who has the key can join your fleet until <Time value={pairingKey.expires_at} />.
        Revoke it when you are done.
      </small>
    </>
  );
}

// The bots and hubs that have paired since the page was opened.
function Arrivals() {
  const servers = useServers();
  const hubs = useHubs();
  const members = [
    ...(servers.data?.servers ?? []).map(({ id, name }) => ({ to: `~/servers/${id}`, name })),
    ...(hubs.data ?? []).map(({ id, name }) => ({ to: `~/hubs/${id}`, name })),
  ];
  const [earlier, setEarlier] = useState<string[]>();
  const isLoaded = [servers, hubs].every((query) => query.isSuccess && query.isFetchedAfterMount);
  if (!earlier && isLoaded) setEarlier(members.map(({ to }) => to));

  const arrivals = earlier ? members.filter(({ to }) => !earlier.includes(to)) : [];
  if (arrivals.length === 0) return null;
  return (
    <Panel className="narrow">
      {arrivals.map(({ to, name }) => (
        <Notice key={to} tone="success">
          <Link to={to}>
            <GameText text={name} />
          </Link>{' '}
          has been paired.
        </Notice>
      ))}
    </Panel>
  );
}
