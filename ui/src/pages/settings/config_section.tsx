import type { ReactNode } from 'react';

import {
  type ConfigSection,
  type SectionName,
  loadConfig,
  saveConfig,
  updateChannels,
} from '../../api/config';
import { useApiQuery, useIsMaster } from '../../api/queries';
import {
  CheckboxField,
  FieldGroup,
  LinesField,
  NumberField,
  SelectField,
  TextField,
} from '../../components/fields';
import { Form } from '../../components/form';
import { Panel } from '../../components/page';
import { Query } from '../../components/states';
import { ConnectionFields, portRange } from './connection_fields';
import { GameFileFields } from './game_file_fields';

// Only a master has periodic refreshes and scans. It imports no maps itself.
function MapRepoModeFields() {
  return useIsMaster() ? (
    <FieldGroup>
      <NumberField
        name="refresh_interval_hours"
        label="Refresh interval (hours)"
        required
        min={0}
        hint="0 refreshes only at start-up."
      />
      <NumberField
        name="scan_interval_hours"
        label="Map scan interval (hours)"
        required
        min={0}
        hint="0 scans only when a bot connects."
      />
    </FieldGroup>
  ) : (
    <TextField
      name="download_dir"
      label="Download folder"
      hint="Leave it empty to use the game server’s own folder."
    />
  );
}

const sections: Record<SectionName, { title: string; fields: ReactNode }> = {
  server: {
    title: 'Game server',
    fields: (
      <>
        <ConnectionFields addressName="public_ip" requiresDelay />
        <GameFileFields />
      </>
    ),
  },
  quorvane: {
    title: 'Bot',
    fields: (
      <>
        <FieldGroup>
          <TextField name="bot_name" label="Bot name" required />
          <SelectField
            name="log_level"
            label="Log level"
            options={['error', 'warn', 'info', 'debug']}
          />
          <TextField name="logfile" label="Log file" />
        </FieldGroup>
        <small className="quiet">
          These three values are stored but have no effect at present.
        </small>
        <TextField
          name="database"
          label="Database"
          required
          hint="sqlite://<file> or mysql://<user>:<password>@<host>/<name>. Changing it here copies no data."
        />
      </>
    ),
  },
  web: {
    title: 'Web interface',
    fields: (
      <>
        <CheckboxField
          name="enabled"
          label="Serve the web interface"
          hint="Once it is off, only editing the configuration file turns it on again."
        />
        <FieldGroup>
          <TextField
            name="bind_address"
            label="Listen address"
            required
            hint="0.0.0.0 accepts connections from anywhere."
          />
          <NumberField name="port" label="Port" required {...portRange} />
          <TextField
            name="jwt_secret"
            label="Token secret"
            type="password"
            hint="Without one, every restart signs everybody out."
          />
        </FieldGroup>
      </>
    ),
  },
  map_repo: {
    title: 'Map repository',
    fields: (
      <>
        <CheckboxField name="enabled" label="Use the map repository" />
        <LinesField
          name="sources"
          label="Sources"
          hint="Addresses of directory listings with .pk3 files, one per line."
        />
        <MapRepoModeFields />
      </>
    ),
  },
  update: {
    title: 'Automatic updates',
    fields: (
      <>
        <CheckboxField name="enabled" label="Install updates automatically" />
        <CheckboxField name="auto_restart" label="Restart after an automatic update" />
        <FieldGroup>
          <SelectField name="channel" label="Channel" options={updateChannels} />
          <NumberField name="check_interval" label="Check interval (seconds)" required min={1} />
        </FieldGroup>
        <TextField name="url" label="Update server" type="url" required />
      </>
    ),
  },
};

export function useConfig() {
  return useApiQuery(['/config'], loadConfig);
}

// The API cannot remove a key. An RCON address or port that is cleared gets the value it falls back to.
function withFallbacks(edited: ConfigSection, values: ConfigSection): ConfigSection {
  const fallbacks: ConfigSection = { rcon_ip: values.public_ip, rcon_port: values.port };
  const filled = Object.entries(edited).map(([key, value]) => [
    key,
    key in fallbacks ? value || fallbacks[key] : value,
  ]);
  return Object.fromEntries(filled);
}

// One table of the configuration file. Only changed keys are sent.
export function ConfigSectionForm({ name }: { name: SectionName }) {
  const { title, fields } = sections[name];
  const save = async (edited: ConfigSection) => {
    const stored = (await loadConfig())[name];
    await saveConfig({ [name]: withFallbacks(edited, { ...stored, ...edited }) });
  };
  return (
    <Panel title={title} className="narrow">
      <Query query={useConfig()}>
        {(config) => (
          <Form values={config[name]} onSave={save} success="The settings were saved.">
            {fields}
          </Form>
        )}
      </Query>
    </Panel>
  );
}
