import { api } from '../../api/client';
import { updateChannels } from '../../api/config';
import type { UpdateSettings } from '../../api/fleet';
import { useGet } from '../../api/queries';
import { ConfirmButton } from '../../components/confirm';
import { CheckboxField, FieldGroup, NumberField, SelectField } from '../../components/fields';
import { Form } from '../../components/form';
import { Time } from '../../components/format';
import { Facts, Panel } from '../../components/page';
import { Badge } from '../../components/states';

// Bots and hubs have the same update routes below `base`, such as "/hubs/3".

interface LatestBuild {
  version?: string;
  build_hash?: string;
  released_at?: string;
  error?: string;
}

interface VersionPanelProps {
  subject: 'bot' | 'hub';
  base: string;
  version?: string | null;
  build?: string | null;
  isOnline: boolean;
  update: () => Promise<string>; // resolves to a description of the outcome
}

export function VersionPanel(props: VersionPanelProps) {
  const { subject, base, version, build, isOnline, update } = props;
  // A bot's version route waits for the bot.
  const enabled = isOnline || subject === 'hub';
  const query = useGet<{ latest: LatestBuild }>(`${base}/version`, undefined, { enabled });
  const latest = query.data?.latest ?? { error: query.error?.message ?? 'Checking…' };
  const button = { disabled: !isOnline };

  return (
    <Panel
      title="Version"
      className="narrow"
      actions={
        <>
          <ConfirmButton
            label="Update now"
            button={button}
            title={`Update the ${subject}?`}
            confirmLabel="Update"
            progress={`Waiting for the ${subject}…`}
            onConfirm={update}
            success={(message) => message}
          >
            If its channel has another build, the {subject} installs it and restarts.
          </ConfirmButton>
          <ConfirmButton
            label="Restart"
            button={button}
            title={`Restart the ${subject}?`}
            confirmLabel="Restart"
            progress={`Waiting for the ${subject}…`}
            onConfirm={() => api.post(`${base}/restart`)}
            success={`The ${subject} is restarting.`}
          >
            It is offline for a few seconds. Game servers keep running.
          </ConfirmButton>
        </>
      }
    >
      <Facts
        items={{
          Version: version ?? <span className="quiet">not reported yet</span>,
          Build: build && <code>{build}</code>,
          // For a bot the API looks at the master's channel, whichever the bot follows.
          [subject === 'bot' ? 'Master’s channel' : 'Published']: enabled && (
            <Published latest={latest} build={build} />
          ),
        }}
      />
    </Panel>
  );
}

function Published({ latest, build }: { latest: LatestBuild; build?: string | null }) {
  if (!latest.version) return <span className="quiet">{latest.error ?? 'No build'}</span>;
  return (
    <>
      {latest.version}, <Time value={latest.released_at} relative />{' '}
      {latest.build_hash === build ? (
        <Badge tone="success">Installed</Badge>
      ) : (
        <Badge tone="info">Not installed</Badge>
      )}
    </>
  );
}

export function UpdateSettingsForm({ base, settings }: { base: string; settings: UpdateSettings }) {
  const stored = {
    enabled: settings.update_enabled,
    channel: settings.update_channel,
    interval_secs: settings.update_interval,
  };
  const save = async ({ enabled, channel, interval_secs }: Partial<typeof stored>) => {
    if (channel !== undefined) await api.put(`${base}/update-channel`, { channel });
    if (interval_secs !== undefined) await api.put(`${base}/update-interval`, { interval_secs });
    if (enabled !== undefined) await api.put(`${base}/update-enabled`, { enabled });
  };

  return (
    <Panel title="Automatic updates" className="narrow">
      <Form values={stored} onSave={save} success="The update settings were saved.">
        <CheckboxField name="enabled" label="Install updates automatically" />
        <FieldGroup>
          <SelectField name="channel" label="Channel" options={updateChannels} />
          <NumberField
            name="interval_secs"
            label="Check interval (seconds)"
            required
            min={60}
            max={7 * 86_400}
          />
        </FieldGroup>
      </Form>
    </Panel>
  );
}
