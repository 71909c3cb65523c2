import type { ReactNode } from 'react';
import { useController } from 'react-hook-form';
import { Link } from 'wouter';

import type { MapSettings } from '../../api/types';
import {
  Checkbox,
  FieldGroup,
  NumberField,
  type Option,
  SelectField,
  TextAreaField,
  TextField,
} from '../../components/fields';
import { gameTypeName, gameTypes } from '../../components/game_types';
import { matchesSearch, useSearchText } from '../../components/paging';
import { Table } from '../../components/table';
import { mapNameRule } from './change_map';

// The list and the form that per-map settings and their defaults share.

const numberSettings = {
  timelimit: 'Time limit (minutes)',
  fraglimit: 'Frag limit',
  capturelimit: 'Capture limit',
  g_maxrounds: 'Maximum rounds',
  g_respawndelay: 'Respawn delay (seconds)',
  g_gravity: 'Gravity',
  g_bombdefusetime: 'Bomb defuse time (seconds)',
  g_bombexplodetime: 'Bomb timer (seconds)',
};

const switchSettings = {
  g_friendlyfire: 'Friendly fire',
  g_teamdamage: 'Team damage',
  g_suddendeath: 'Sudden death',
  g_waverespawns: 'Wave respawns',
  g_swaproles: 'Swap roles',
  g_followstrict: 'Spectate own team only',
  g_matchmode: 'Match mode',
};

const optionalSettings = Object.keys({
  ...numberSettings,
  ...switchSettings,
}) as (keyof MapSettings)[];

export const emptySettings = {
  ...Object.fromEntries(optionalSettings.map((key) => [key, null])),
  map_name: '',
  gametype: '',
  supported_gametypes: '',
  default_gametype: '',
  g_gear: '',
  startmessage: '',
  skiprandom: 0,
  bot: 0,
  custom_commands: '',
} as MapSettings;

const offAndOn: Option[] = [
  { value: 0, label: 'Off' },
  { value: 1, label: 'On' },
];

const gameTypeOptions = Object.entries(gameTypes).map(([value, label]) => ({ value, label }));

function gameTypeList(text: string): string[] {
  return text
    .split(',')
    .map((each) => each.trim())
    .filter(Boolean);
}

// The game type that the bot sets when the map starts, unless the running one is supported.
function assignedGameType(settings: MapSettings): string {
  return (settings.supported_gametypes && settings.default_gametype) || settings.gametype;
}

// The stored settings for MapSettingsFields, with the assigned game type as the only one. A bot keeps
// its own `default_gametype` for null, but not for an empty one.
export function editableSettings<Settings extends MapSettings>(settings: Settings): Settings {
  return { ...settings, gametype: assignedGameType(settings), default_gametype: '' };
}

function SupportedGameTypes() {
  const { field } = useController({ name: 'supported_gametypes' });
  const chosen = gameTypeList(field.value);
  const toggle = (value: string, isChosen: boolean) => {
    const next = isChosen ? [...chosen, value] : chosen.filter((each) => each !== value);
    field.onChange(next.sort((a, b) => Number(a) - Number(b)).join(','));
  };
  return (
    <FieldGroup legend="Supported game types">
      {gameTypeOptions.map(({ value, label }) => (
        <Checkbox
          key={value}
          label={label}
          checked={chosen.includes(value)}
          onChange={({ target }) => toggle(value, target.checked)}
        />
      ))}
    </FieldGroup>
  );
}

// `newName` offers a name field with these suggestions; stored settings keep their map.
export function MapSettingsFields({ newName }: { newName?: string[] }) {
  return (
    <>
      <FieldGroup>
        {newName && (
          <TextField name="map_name" label="Map" required suggestions={newName} {...mapNameRule} />
        )}
        <SelectField
          name="gametype"
          label="Game type"
          hint="Set when the map starts, unless the running game type is among the supported ones below. The map then restarts once. Later maps without one here return to the former type, even if the game’s own map cycle gives them this one."
          options={[{ value: '', label: 'Unchanged' }, ...gameTypeOptions]}
        />
      </FieldGroup>
      <SupportedGameTypes />
      <FieldGroup legend="Limits and timers">
        {Object.entries(numberSettings).map(([name, label]) => (
          <NumberField key={name} name={name} label={label} placeholder="Unchanged" />
        ))}
      </FieldGroup>
      <FieldGroup legend="Rules">
        {Object.entries(switchSettings).map(([name, label]) => (
          <SelectField
            key={name}
            name={name}
            label={label}
            options={[{ value: null, label: 'Unchanged' }, ...offAndOn]}
          />
        ))}
        <TextField
          name="g_gear"
          label="Forbidden gear"
          placeholder="Unchanged"
          hint="The value of g_gear."
        />
      </FieldGroup>
      <FieldGroup legend="Map start">
        <TextField name="startmessage" label="Start message" />
        <NumberField
          name="bot"
          label="Computer players"
          required
          min={0}
          hint="0 leaves the number unchanged."
        />
        <TextAreaField
          name="custom_commands"
          label="Extra console commands"
          className="monospace"
          placeholder="One per line"
        />
      </FieldGroup>
    </>
  );
}

function gameTypeToPlay(settings: MapSettings): string {
  const assigned = assignedGameType(settings);
  if (!assigned) return 'Unchanged';
  const name = gameTypeName(assigned);
  return settings.supported_gametypes ? `Unchanged if supported, else ${name}` : name;
}

function summary(settings: MapSettings): string {
  const labels: Record<string, string> = { ...numberSettings, ...switchSettings };
  const parts = optionalSettings
    .filter((key) => settings[key] !== null)
    .map((key) => `${labels[key]}: ${settings[key]}`);
  const supported = gameTypeList(settings.supported_gametypes).length;
  if (supported > 0) parts.unshift(`Supports ${supported} of ${gameTypeOptions.length} game types`);
  return parts.join(' · ');
}

interface TableProps<Row> {
  rows: Row[];
  empty: string;
  badge?: (row: Row) => ReactNode;
  isEditable: boolean;
}

// Each row links to "/map/<name>" below the current route.
export function MapSettingsTable<Row extends MapSettings>({
  rows,
  empty,
  badge,
  isEditable,
}: TableProps<Row>) {
  const search = useSearchText();
  return (
    <Table
      label="Map settings"
      stacked
      rows={rows.filter((row) => matchesSearch(search, row.map_name))}
      rowKey={(row) => row.map_name}
      empty={search ? 'No map matches.' : empty}
      columns={[
        {
          header: 'Map',
          cell: (row) => (
            <>
              {isEditable ? (
                <Link to={`/map/${encodeURIComponent(row.map_name)}`}>{row.map_name}</Link>
              ) : (
                row.map_name
              )}{' '}
              {badge?.(row)}
            </>
          ),
        },
        { header: 'Game type', cell: gameTypeToPlay },
        {
          header: 'Settings',
          kind: 'main',
          cell: (row) => <span className="quiet">{summary(row)}</span>,
        },
      ]}
    />
  );
}
