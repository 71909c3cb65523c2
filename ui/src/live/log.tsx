import type { ComponentChildren } from 'preact';
import { useEffect, useLayoutEffect, useRef } from 'preact/hooks';

interface Props {
  label: string;
  empty: string; // stands there until the first line comes
  spoken?: boolean; // a screen reader says new lines
  lines: { key: number; time: number; content: ComponentChildren }[];
}

const clock = new Intl.DateTimeFormat(undefined, {
  hour: '2-digit',
  minute: '2-digit',
  hourCycle: 'h23',
});

// Lines with their times. The newest one, at the end, stays in view until the reader scrolls up.
export function Log({ label, empty, spoken = false, lines }: Props) {
  const box = useRef<HTMLDivElement>(null);
  const isAtEnd = useRef(true);
  const last = lines[lines.length - 1]?.key;

  const follow = () => {
    if (isAtEnd.current) box.current!.scrollTop = box.current!.scrollHeight;
  };
  const noteWhereWeAre = () => {
    const { scrollTop, clientHeight, scrollHeight } = box.current!;
    isAtEnd.current = scrollHeight - scrollTop - clientHeight < 30;
  };
  useLayoutEffect(follow, [last]);
  useEffect(() => {
    // The box also changes when a phone shows its keyboard or this part of the page.
    const observer = new ResizeObserver(follow);
    observer.observe(box.current!);
    return () => observer.disconnect();
  }, []);

  return (
    <div
      ref={box}
      class="log"
      role="log"
      aria-label={label}
      aria-live={spoken ? 'polite' : 'off'}
      tabIndex={0}
      onScroll={noteWhereWeAre}
    >
      {lines.length === 0 && <p class="quiet">{empty}</p>}
      <ol>
        {lines.map(({ key, time, content }) => (
          <li key={key}>
            <time class="quiet">{clock.format(time * 1000)}</time>
            <span>{content}</span>
          </li>
        ))}
      </ol>
    </div>
  );
}
