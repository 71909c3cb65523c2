import { useFieldArray, useFormContext } from 'react-hook-form';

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

// Lists of objects, by setting key. The catalogue describes them only as "list".
const objectLists: Record<string, Record<string, string>> = {
  tasks: { event_trigger: 'Event', action_type: 'Action type', action_value: 'Command or text' },
};

const tableColumns = { key: 'Name', value: 'Text' };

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

// Only edited values are written, so that the others keep following their defaults. Stored keys that
// the catalogue does not describe are kept.
function editedSettings(
  fields: SettingField[],
  settings: Settings,
  values: Settings,
  initial: Settings,
): Settings {
  const edited = fields
    .filter(({ key }) => JSON.stringify(values[key]) !== JSON.stringify(initial[key]))
    .map((field) => [field.key, fromFormValue(field, values[field.key])]);
  return { ...settings, ...Object.fromEntries(edited) };
}

interface PluginFormProps {
  fields: SettingField[];
  settings: Settings;
  onSave: (settings: Settings) => Promise<unknown>;
}

// A form generated from a plugin's entry in the catalogue.
export function PluginForm({ fields, settings, onSave }: PluginFormProps) {
  return (
    <Form
      values={formValues(fields, settings)}
      onSubmit={(values, initial) => onSave(editedSettings(fields, settings, values, initial))}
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
      return <NumberField {...common} required />;
    case 'number':
      return <NumberField {...common} required step="any" />;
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

// A list of objects with a text input for each key of `columns`.
function Rows({ field, columns }: { field: SettingField; columns: Record<string, string> }) {
  const { register } = useFormContext();
  const { fields: rows, append, remove } = useFieldArray({ name: field.key });
  const keys = Object.keys(columns);
  return (
    <fieldset className="setting-rows">
      <legend>{field.label}</legend>
      <small className="quiet">{field.description}</small>
      {rows.map((row, index) => (
        <div key={row.id} className="input-row">
          {keys.map((key) => (
            <input
              key={key}
              aria-label={`${field.label} ${index + 1}: ${columns[key]}`}
              placeholder={columns[key]}
              required={key === keys[0]}
              autoCapitalize="off"
              {...register(`${field.key}.${index}.${key}`)}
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
        onClick={() => append(Object.fromEntries(keys.map((key) => [key, ''])))}
      >
        Add
      </Button>
    </fieldset>
  );
}
