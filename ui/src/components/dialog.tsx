import { type ReactNode, useId, useLayoutEffect, useRef } from 'react';
import { createPortal } from 'react-dom';

import { IconButton } from './button';

export interface DialogProps {
  title: ReactNode;
  onClose: () => void;
  wide?: boolean;
  children: ReactNode;
}

// A modal dialog, open for as long as it is rendered. It focuses the input with `data-focus`, or
// else its first input.
export function Dialog({ title, onClose, wide, children }: DialogProps) {
  const dialog = useRef<HTMLDialogElement>(null);
  const titleId = useId();

  useLayoutEffect(() => {
    const element = dialog.current!;
    element.showModal();
    // On a touch screen the keyboard would cover the dialog's buttons.
    if (matchMedia('(pointer: fine)').matches) {
      const find = (selector: string) => element.querySelector<HTMLElement>(selector);
      (find('[data-focus]') ?? find('input, select, textarea'))?.focus();
    }
    return () => element.close(); // returns the focus to the control that opened it
  }, []);

  // The portal allows a dialog with a form to be opened from inside another form. React events still
  // bubble through portals, so they are stopped here.
  return createPortal(
    <dialog
      ref={dialog}
      className={wide ? 'wide' : undefined}
      aria-labelledby={titleId}
      onSubmit={(event) => event.stopPropagation()}
      onCancel={(event) => {
        event.preventDefault();
        event.stopPropagation();
        onClose();
      }}
      onClose={(event) => {
        // The browser closes a dialog on a repeated Escape even if the cancel event is prevented.
        event.stopPropagation();
        if (dialog.current?.isConnected) dialog.current.showModal();
      }}
    >
      <div className="dialog-header">
        <h2 id={titleId}>{title}</h2>
        <IconButton icon="close" label="Close" onClick={onClose} />
      </div>
      <div className="dialog-body">{children}</div>
    </dialog>,
    document.body,
  );
}
