import { type ReactNode, useEffect, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { type DefaultValues, type FieldValues, FormProvider, useForm } from 'react-hook-form';

import { ApiError, errorMessage } from '../api/client';
import { refreshQueries } from '../api/queries';
import { useActionError } from './action_error';
import { Button, type ButtonProps, type SuccessMessage, reportSuccess } from './button';
import { Dialog } from './dialog';
import { useIsMounted } from './is_mounted';
import { Notice } from './states';
import { toast } from './toast';
import { discardQuestion, useUnsavedChanges } from './unsaved_changes';

export interface FormProps<Values extends FieldValues, Result> {
  // The stored values. The form follows changes to them unless the user is editing.
  values: Values;
  // A form has one of these two. A rejection is shown above the buttons.
  onSubmit?: (values: Values) => Promise<Result>;
  // For stored values. Receives only those that the user has changed, and is not called without any:
  // this keeps what somebody else has saved since the form was loaded.
  onSave?: (edited: Partial<Values>) => Promise<Result>;
  submitLabel?: string;
  submitVariant?: ButtonProps['variant'];
  success?: SuccessMessage<Result>;
  progress?: string; // shown while a long submission runs
  onDone?: (result: Result) => void; // may navigate without triggering the unsaved-changes warning
  onCancel?: () => void;
  onDirtyChange?: (isDirty: boolean) => void;
  transient?: boolean; // the input is not worth an unsaved-changes warning
  clearOnSuccess?: boolean; // returns to `values`, as for a password change
  actions?: ReactNode; // further buttons
  children: ReactNode; // the fields of fields.tsx; useFormContext() works here
}

// Text for comparing values, which can contain group bits.
function textOf(value: unknown): string {
  return JSON.stringify(value ?? '', (_, item) => (typeof item === 'bigint' ? `${item}` : item));
}

function editedValues<Values extends FieldValues>(values: Values, initial: Values) {
  const edited = Object.entries(values).filter(
    ([name, value]) => textOf(value) !== textOf(initial[name]),
  );
  return Object.fromEntries(edited) as Partial<Values>;
}

// Whether the request may have been carried out: its answer was lost, or a proxy or the master has
// stopped waiting for it.
function isUnanswered(failure: unknown): boolean {
  return failure instanceof ApiError && (failure.status === 0 || failure.status >= 502);
}

// In place of a stored value that is unknown. It differs from every input.
const unknownValue = NaN;

// The buttons stay in view on a long form, so its end may be off the screen when it is submitted.
function scrollIntoView(element: HTMLElement | null) {
  element?.scrollIntoView({ block: 'center' });
}

// A form that keeps its input after an error, shows the server's message, and warns before unsaved
// changes are lost. Validation is the browser's: `required`, `min`, `pattern` and so on.
export function Form<Values extends FieldValues, Result>(props: FormProps<Values, Result>) {
  const { values, onDirtyChange, transient } = props;
  const form = useForm<Values>({ defaultValues: values as DefaultValues<Values> });
  const { isDirty, defaultValues } = form.formState;
  const [busy, setBusy] = useState(false);
  const [error, setError] = useActionError();
  const hasChanges = isDirty && !transient;

  useUnsavedChanges(hasChanges && !busy);
  useEffect(() => onDirtyChange?.(hasChanges), [hasChanges]);

  const serialized = textOf(values);
  const shownValues = useRef(serialized);
  useEffect(() => {
    if (shownValues.current !== serialized && !isDirty) form.reset(values);
    shownValues.current = serialized;
  }, [serialized]);

  const submit = async (entered: Values) => {
    if (busy) return;
    const edited = editedValues(entered, defaultValues as Values);
    if (props.onSave && Object.keys(edited).length === 0) {
      form.reset(values);
      toast('Nothing has changed.');
      refreshQueries();
      return props.onCancel?.();
    }
    setBusy(true);
    setError('');
    try {
      const result = await (props.onSave ? props.onSave(edited) : props.onSubmit!(entered));
      // Input typed during the request is kept.
      flushSync(() =>
        props.clearOnSuccess ? form.reset(values) : form.reset(entered, { keepValues: true }),
      );
      reportSuccess(props.success, result);
      props.onDone?.(result);
      refreshQueries();
    } catch (failure) {
      setError(errorMessage(failure));
      if (isUnanswered(failure)) {
        const sent = Object.keys(edited).map((name) => [name, unknownValue]);
        const stored = { ...form.formState.defaultValues, ...Object.fromEntries(sent) };
        form.reset(stored as Values, { keepValues: true });
        refreshQueries();
      }
    }
    setBusy(false);
  };

  return (
    <FormProvider {...form}>
      <form className="form" onSubmit={form.handleSubmit(submit)}>
        {props.children}
        {error && (
          <div ref={scrollIntoView}>
            <Notice tone="danger">{error}</Notice>
          </div>
        )}
        {busy && props.progress && <Notice>{props.progress}</Notice>}
        <div className="form-actions" data-changed={hasChanges}>
          <Button type="submit" variant={props.submitVariant ?? 'primary'} busy={busy}>
            {props.submitLabel ?? 'Save'}
          </Button>
          {props.onCancel && <Button onClick={props.onCancel}>Cancel</Button>}
          {props.actions}
          {hasChanges && !props.onCancel && <span className="quiet">Unsaved changes</span>}
        </div>
      </form>
    </FormProvider>
  );
}

interface FormDialogProps<Values extends FieldValues, Result> extends FormProps<Values, Result> {
  title: ReactNode;
  wide?: boolean;
  onClose: () => void;
}

// A form in a dialog that closes after a successful submission.
export function FormDialog<Values extends FieldValues, Result>(
  props: FormDialogProps<Values, Result>,
) {
  const { title, wide, onClose, onDone, ...form } = props;
  const [isDirty, setIsDirty] = useState(false);
  const isMounted = useIsMounted();
  const cancel = () => (!isDirty || confirm(discardQuestion)) && onClose();
  const done = (result: Result) => {
    if (isMounted.current) onClose(); // or else it would close a dialog that was opened since
    onDone?.(result);
  };
  return (
    <Dialog title={title} wide={wide} onClose={cancel}>
      <Form {...form} onDirtyChange={setIsDirty} onCancel={cancel} onDone={done} />
    </Dialog>
  );
}
