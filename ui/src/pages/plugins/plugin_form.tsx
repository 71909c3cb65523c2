import { useController, useFieldArray, useFormContext } from 'react-hook-form';

import type { SettingField } from '../../api/types';
import { Button, IconButton } from '../../components/button';
import {
  CheckboxField,
  FieldGroup,
  LinesField,
  NumberField,
  SelectField,
  TextField,
} from '../../components/fields';
import { Form } from '../../components/form';

type Settings = Record<string, unknown>;

interface Column {
  label: string;
  choices?: Record<string, string>; // labels by value; the first is the default
}

type Columns = Record<string, Column>;

// Lists of objects, by setting key. The catalog describes them only as "list".
const objectLists: Record<string, Columns> = {
  tasks: {
    event_trigger: {
      label: 'Event',
      choices: {
        EVT_GAME_ROUND_START: 'When a round starts',
        EVT_GAME_ROUND_END: 'When a round ends',
        EVT_GAME_MAP_CHANGE: 'When the map changes',
        EVT_GAME_WARMUP: 'When the warm-up starts',
        EVT_GAME_EXIT: 'When a map is unloaded',
        EVT_CLIENT_CONNECT: 'When a player joins or loads a map',
        EVT_CLIENT_DISCONNECT: 'When a player leaves',
      },
    },
    action_type: { label: 'Action type', choices: { say: 'Say', rcon: 'Run a command' } },
    action_value: { label: 'Command or text' },
  },
};

const tableColumns: Columns = { key: { label: 'Name' }, value: { label: 'Text' } };

// A table is edited as rows, because the form treats dots in its keys as nesting.
function toFormValue(field: SettingField, value: unknown): unknown {
  if (field.type === 'list') return Array.isArray(value) ? value : field.default;
  if (field.type !== 'table') return value;
  return Object.entries(value ?? {}).map(([key, value]) => ({ key, value }));
}

function fromFormValue(field: SettingField, value: unknown): unknown {
  if (field.type !== 'table') return value;
  return Object.fromEntries(
    (value as { key: string; value: string }[]).map((row) => [row.key, row.value]),
  );
}

function formValues(fields: SettingField[], settings: Settings): Settings {
  return Object.fromEntries(
    fields.map((field) => [field.key, toFormValue(field, settings[field.key] ?? field.default)]),
  );
}

function fromFormValues(fields: SettingField[], values: Settings): Settings {
  return Object.fromEntries(
    fields
      .filter(({ key }) => key in values)
      .map((field) => [field.key, fromFormValue(field, values[field.key])]),
  );
}

interface PluginFormProps {
  fields: SettingField[];
  settings: Settings;
  // Receives only the edited settings, so that the others keep following their defaults.
  onSave: (edited: Settings) => Promise<unknown>;
}

// A form generated from a plugin's entry in the catalog.
export function PluginForm({ fields, settings, onSave }: PluginFormProps) {
  return (
    <Form
      values={formValues(fields, settings)}
      onSave={(edited) => onSave(fromFormValues(fields, edited))}
      success="The plugin’s settings were saved."
      actions={<RestoreDefaults fields={fields} />}
    >
      <FieldGroup>
        {fields.map((field) => (
          <Setting key={field.key} field={field} />
        ))}
      </FieldGroup>
    </Form>
  );
}

function RestoreDefaults({ fields }: { fields: SettingField[] }) {
  const form = useFormContext();
  return (
    <Button onClick={() => form.reset(formValues(fields, {}), { keepDefaultValues: true })}>
      Fill in defaults
    </Button>
  );
}

function Setting({ field }: { field: SettingField }) {
  const common = { name: field.key, label: field.label, hint: field.description };
  switch (field.type) {
    case 'boolean':
      return <CheckboxField {...common} />;
    case 'integer':
      return <NumberField {...common} required min={0} />;
    case 'number':
      return <NumberField {...common} required min={0} step="any" />;
    case 'select':
      return <SelectField {...common} options={field.options ?? []} />;
    case 'table':
      return <Rows field={field} columns={tableColumns} />;
    case 'list':
      return field.key in objectLists ? (
        <Rows field={field} columns={objectLists[field.key]} />
      ) : (
        <LinesField {...common} />
      );
    default:
      return (
        <div className="full-width">
          <TextField
            {...common}
            type={/password|api_key|token/.test(field.key) ? 'password' : 'text'}
          />
        </div>
      );
  }
}

// A list of objects with a control for each key of `columns`.
function Rows({ field, columns }: { field: SettingField; columns: Columns }) {
  const { fields: rows, append, remove } = useFieldArray({ name: field.key });
  const entries = Object.entries(columns);
  const newRow = entries.map(([key, { choices }]) => [key, Object.keys(choices ?? {})[0] ?? '']);
  return (
    <fieldset className="setting-rows">
      <legend>{field.label}</legend>
      <small className="quiet">{field.description}</small>
      {rows.map((row, index) => (
        <div key={row.id} className="input-row">
          {entries.map(([key, column], position) => (
            <Cell
              key={key}
              name={`${field.key}.${index}.${key}`}
              label={`${field.label} ${index + 1}: ${column.label}`}
              column={column}
              required={position === 0}
            />
          ))}
          <IconButton
            icon="trash"
            label={`Remove ${field.label} ${index + 1}`}
            onClick={() => remove(index)}
          />
        </div>
      ))}
      <Button
        small
        aria-label={`Add to ${field.label}`}
        onClick={() => append(Object.fromEntries(newRow))}
      >
        Add
      </Button>
    </fieldset>
  );
}

interface CellProps {
  name: string;
  label: string;
  column: Column;
  required: boolean;
}

// A stored value that is not among the choices is offered too, so that saving does not change it.
function Cell({ name, label, column, required }: CellProps) {
  const { field } = useController({ name });
  const control = { ...field, value: field.value ?? '', 'aria-label': label, required };
  if (!column.choices)
    return <input placeholder={column.label} autoCapitalize="off" {...control} />;
  return (
    <select {...control}>
      {Object.entries(column.choices).map(([value, text]) => (
        <option key={value} value={value}>
          {text}
        </option>
      ))}
      {!(control.value in column.choices) && <option>{control.value}</option>}
    </select>
  );
}
