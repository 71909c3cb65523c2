import { useLayoutEffect, useRef } from 'react';

import { Store, useStore } from '../api/store';
import { Icon } from './icon';

interface Toast {
  id: number;
  message: string;
  tone: 'success' | 'danger';
}

const displayTime = { success: 5_000, danger: 15_000 };
const maximumCount = 3;

const toasts = new Store<Toast[]>([]);
let nextId = 0;

function dismiss(id: number) {
  toasts.set(toasts.get().filter((each) => each.id !== id));
}

// Shows a short message at the edge of the window.
export function toast(message: string, tone: Toast['tone'] = 'success') {
  const id = nextId++;
  toasts.set([...toasts.get(), { id, message, tone }].slice(-maximumCount));
  setTimeout(() => dismiss(id), displayTime[tone]);
}

export function Toasts() {
  const list = useStore(toasts);
  const container = useRef<HTMLDivElement>(null);

  // Reopening the popover moves it above any modal dialog that was opened in the meantime.
  useLayoutEffect(() => {
    container.current?.togglePopover?.(false);
    container.current?.togglePopover?.(true);
  }, [list]);

  return (
    <div ref={container} className="toasts" popover="manual">
      {list.map(({ id, message, tone }) => (
        <div key={id} className={`toast tone-${tone}`}>
          <span role="alert">{message}</span>
          <button type="button" aria-label="Dismiss message" onClick={() => dismiss(id)}>
            <Icon name="close" />
          </button>
        </div>
      ))}
    </div>
  );
}
