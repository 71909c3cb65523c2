import { type ComponentProps, type ReactNode, useId, useState } from 'react';
import { useController } from 'react-hook-form';

// The controls of a Form. `name` is the key in the form's values; dots reach into nested objects.

interface FieldProps {
  name: string;
  label: string;
  hint?: ReactNode;
}

type InputProps = FieldProps & Omit<ComponentProps<'input'>, 'name'>;
type TextAreaProps = FieldProps & Omit<ComponentProps<'textarea'>, 'name'>;

interface ControlProps {
  id: string;
  'aria-describedby'?: string;
}

interface LayoutProps extends Omit<FieldProps, 'name'> {
  children: (control: ControlProps) => ReactNode;
}

// The label and hint around any control. It also works outside a Form.
export function Field({ label, hint, children }: LayoutProps) {
  const id = useId();
  return (
    <div className="field">
      <label htmlFor={id}>{label}</label>
      {children({ id, 'aria-describedby': hint ? `${id}-hint` : undefined })}
      {hint && <small id={`${id}-hint`}>{hint}</small>}
    </div>
  );
}

// Fields in columns, under an optional heading.
export function FieldGroup({ legend, children }: { legend?: string; children: ReactNode }) {
  const grid = <div className="field-grid">{children}</div>;
  if (!legend) return grid;
  return (
    <fieldset>
      <legend>{legend}</legend>
      {grid}
    </fieldset>
  );
}

// `addon` holds buttons beside the input; `suggestions` are offered while typing.
export function TextField({
  name,
  label,
  hint,
  addon,
  suggestions,
  ...input
}: InputProps & { addon?: ReactNode; suggestions?: string[] }) {
  const { field } = useController({ name });
  const listId = useId();
  return (
    <Field label={label} hint={hint}>
      {(control) => (
        <div className="input-row">
          <input
            autoComplete={input.type === 'password' ? 'new-password' : 'off'}
            autoCapitalize="off"
            spellCheck={false}
            list={suggestions && listId}
            {...control}
            {...input}
            {...field}
            value={field.value ?? ''}
          />
          {suggestions && (
            <datalist id={listId}>
              {suggestions.map((each) => (
                <option key={each} value={each} />
              ))}
            </datalist>
          )}
          {addon}
        </div>
      )}
    </Field>
  );
}

// The value is a number, or null while the input is empty.
export function NumberField({ name, label, hint, ...input }: InputProps) {
  const { field } = useController({ name });
  return (
    <Field label={label} hint={hint}>
      {(control) => (
        <input
          type="number"
          {...control}
          {...input}
          {...field}
          value={field.value ?? ''}
          onChange={({ target }) =>
            field.onChange(target.value === '' ? null : Number(target.value))
          }
        />
      )}
    </Field>
  );
}

export function TextAreaField({ name, label, hint, ...textarea }: TextAreaProps) {
  const { field } = useController({ name });
  return (
    <Field label={label} hint={hint}>
      {(control) => (
        <textarea rows={4} {...control} {...textarea} {...field} value={field.value ?? ''} />
      )}
    </Field>
  );
}

const withoutBlankLines = (text: string) => text.split('\n').filter((line) => line.trim() !== '');

// The value is an array of strings, edited one per line. Blank lines are dropped.
export function LinesField({ name, label, hint, ...textarea }: TextAreaProps) {
  const { field } = useController({ name });
  // Keeps blank lines. Removing them on blur would move the button that is being clicked.
  const [draft, setDraft] = useState('');
  const value = ((field.value ?? []) as string[]).join('\n');
  const text = withoutBlankLines(draft).join('\n') === value ? draft : value;
  return (
    <Field label={label} hint={hint}>
      {(control) => (
        <textarea
          rows={Math.min(Math.max(text.split('\n').length + 1, 3), 14)}
          placeholder="One per line"
          spellCheck={false}
          {...control}
          {...textarea}
          value={text}
          onChange={({ target }) => {
            setDraft(target.value);
            field.onChange(withoutBlankLines(target.value));
          }}
        />
      )}
    </Field>
  );
}

export interface Option {
  value: string | number | bigint | null;
  label: string;
}

// The value keeps the type of the chosen option. A stored value that is not among the options is
// offered too, so that saving the form does not change it.
export function SelectField({
  name,
  label,
  hint,
  options,
}: FieldProps & { options: (Option | string)[] }) {
  const { field } = useController({ name });
  const value = field.value ?? null;
  const all = options.map((each) =>
    typeof each === 'string' ? { value: each, label: each } : each,
  );
  if (!all.some((each) => each.value === value)) all.push({ value, label: String(value ?? '') });
  return (
    <Field label={label} hint={hint}>
      {(control) => (
        <select
          {...control}
          {...field}
          value={String(value)}
          onChange={({ target }) => field.onChange(all[target.selectedIndex].value)}
        >
          {all.map((each) => (
            <option key={String(each.value)} value={String(each.value)}>
              {each.label}
            </option>
          ))}
        </select>
      )}
    </Field>
  );
}

// A labelled checkbox outside a Form.
export function Checkbox({ label, hint, ...input }: Omit<InputProps, 'name'>) {
  const id = useId();
  return (
    <div className="checkbox">
      <input
        id={id}
        type="checkbox"
        aria-describedby={hint ? `${id}-hint` : undefined}
        {...input}
      />
      <label htmlFor={id}>{label}</label>
      {hint && <small id={`${id}-hint`}>{hint}</small>}
    </div>
  );
}

export function CheckboxField({ name, ...rest }: InputProps) {
  const { field } = useController({ name });
  return (
    <Checkbox
      {...rest}
      checked={Boolean(field.value)}
      onChange={({ target }) => field.onChange(target.checked)}
    />
  );
}
