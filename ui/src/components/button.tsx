import { type ComponentProps, useState } from 'react';

import { errorMessage } from '../api/client';
import { refreshQueries } from '../api/queries';
import { Icon, type IconName } from './icon';
import { toast } from './toast';

export interface ButtonProps extends ComponentProps<'button'> {
  variant?: 'primary' | 'danger';
  small?: boolean; // for table rows
  busy?: boolean; // shows a spinner and ignores clicks, but keeps the keyboard focus
}

export function Button({
  variant,
  small,
  busy,
  className,
  onClick,
  children,
  ...rest
}: ButtonProps) {
  return (
    <button
      type="button"
      className={['button', variant, small && 'small', className].filter(Boolean).join(' ')}
      aria-busy={busy || undefined}
      onClick={busy ? (event) => event.preventDefault() : onClick}
      {...rest}
    >
      {busy && <span className="spinner" />}
      {children}
    </button>
  );
}

export function IconButton({
  icon,
  label,
  ...rest
}: ButtonProps & { icon: IconName; label: string }) {
  return (
    <Button className="icon-button" aria-label={label} title={label} {...rest}>
      <Icon name={icon} />
    </Button>
  );
}

// The message of the toast after a successful action.
export type SuccessMessage<T> = string | ((result: T) => string);

export function reportSuccess<T>(message: SuccessMessage<T> | undefined, result: T) {
  if (message) toast(typeof message === 'string' ? message : message(result));
}

interface ActionButtonProps<T> extends Omit<ButtonProps, 'onClick'> {
  action: () => Promise<T>;
  success?: SuccessMessage<T>;
}

// A button that runs an API call, is busy meanwhile, and reports the outcome in a toast.
export function ActionButton<T>({ action, success, ...rest }: ActionButtonProps<T>) {
  const [busy, setBusy] = useState(false);
  const run = async () => {
    setBusy(true);
    try {
      reportSuccess(success, await action());
    } catch (error) {
      toast(errorMessage(error), 'danger');
    }
    setBusy(false);
    refreshQueries();
  };
  return <Button busy={busy} onClick={run} {...rest} />;
}
