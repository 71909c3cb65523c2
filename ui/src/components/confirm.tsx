import { type ReactNode, useState } from 'react';

import { Button, type ButtonProps, type SuccessMessage } from './button';
import { TextField } from './fields';
import { FormDialog } from './form';

interface ConfirmProps<T> {
  title: ReactNode;
  confirmLabel: string;
  onConfirm: () => Promise<T>; // a rejection is shown in the dialog, which stays open
  danger?: boolean;
  typedName?: string; // the user has to type this name
  success?: SuccessMessage<T>;
  progress?: string;
  onDone?: (result: T) => void;
  children: ReactNode; // says what will be lost
}

function exactPattern(text: string): string {
  return text.replace(/[\\^$.*+?()[\]{}|/]/g, '\\$&');
}

export function Confirm<T>(props: ConfirmProps<T> & { onClose: () => void }) {
  const { confirmLabel, onConfirm, danger, typedName, children, ...dialog } = props;
  return (
    <FormDialog
      {...dialog}
      values={{ name: '' }}
      onSubmit={() => onConfirm()}
      submitLabel={confirmLabel}
      submitVariant={danger ? 'danger' : 'primary'}
      transient
    >
      <div>{children}</div>
      {typedName && (
        <TextField
          name="name"
          label={`Type “${typedName}” to confirm`}
          required
          data-focus
          pattern={exactPattern(typedName)}
          title={typedName}
        />
      )}
    </FormDialog>
  );
}

// A button that opens a Confirm dialog.
export function ConfirmButton<T>({
  label,
  button,
  ...confirm
}: ConfirmProps<T> & { label: ReactNode; button?: ButtonProps }) {
  const [isOpen, setIsOpen] = useState(false);
  return (
    <>
      <Button
        variant={confirm.danger ? 'danger' : undefined}
        {...button}
        onClick={() => setIsOpen(true)}
      >
        {label}
      </Button>
      {isOpen && <Confirm {...confirm} onClose={() => setIsOpen(false)} />}
    </>
  );
}
