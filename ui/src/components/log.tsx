import { type Key, type ReactNode, useEffect, useLayoutEffect, useRef } from 'react';

import { Empty } from './states';

export interface LogLine {
  key: Key;
  time: number; // UNIX seconds
  content: ReactNode;
}

interface LogProps {
  label: string;
  empty: ReactNode;
  announce?: boolean; // a screen reader reads out new lines
  lines: LogLine[];
}

const timeFormat = new Intl.DateTimeFormat(undefined, {
  hour: '2-digit',
  minute: '2-digit',
  hourCycle: 'h23',
});
const dayFormat = new Intl.DateTimeFormat(undefined, { month: 'short', day: 'numeric' });

function formatTime(seconds: number): string {
  const isRecent = Date.now() / 1000 - seconds < 20 * 3_600;
  return (isRecent ? timeFormat : dayFormat).format(seconds * 1000);
}

// Timestamped lines, newest last. It follows new lines unless the user has scrolled up.
export function Log({ label, empty, announce = false, lines }: LogProps) {
  const container = useRef<HTMLDivElement>(null);
  const isAtEnd = useRef(true);

  const follow = () => {
    if (isAtEnd.current) container.current?.scrollTo(0, container.current.scrollHeight);
  };
  useLayoutEffect(follow, [lines]);
  useEffect(() => {
    // The size also changes when a phone shows its keyboard.
    const observer = new ResizeObserver(follow);
    observer.observe(container.current!);
    return () => observer.disconnect();
  }, []);

  return (
    <div
      ref={container}
      className="log"
      role="log"
      aria-label={label}
      aria-live={announce ? 'polite' : 'off'}
      tabIndex={0}
      onScroll={({ currentTarget: { scrollTop, clientHeight, scrollHeight } }) => {
        isAtEnd.current = scrollHeight - scrollTop - clientHeight < 30;
      }}
    >
      {lines.length === 0 && <Empty>{empty}</Empty>}
      <ol>
        {lines.map(({ key, time, content }) => (
          <li key={key}>
            <time className="quiet">{formatTime(time)}</time>
            <div>{content}</div>
          </li>
        ))}
      </ol>
    </div>
  );
}
