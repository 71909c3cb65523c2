import { serverNow } from '../api/client';

const numberFormat = new Intl.NumberFormat(undefined, { maximumFractionDigits: 2 });
const dateTimeFormat = new Intl.DateTimeFormat(undefined, {
  dateStyle: 'medium',
  timeStyle: 'short',
  hourCycle: 'h23',
});
const relativeFormat = new Intl.RelativeTimeFormat('en', { numeric: 'auto' });

const timeUnits: [Intl.RelativeTimeFormatUnit, seconds: number][] = [
  ['year', 365 * 86_400],
  ['month', 30 * 86_400],
  ['day', 86_400],
  ['hour', 3_600],
  ['minute', 60],
];

export function formatNumber(value: number): string {
  return numberFormat.format(value);
}

// "1 map", "2 maps".
export function formatCount(count: number, noun: string): string {
  return `${formatNumber(count)} ${noun}${count === 1 ? '' : 's'}`;
}

export function formatBytes(bytes: number): string {
  const units = ['B', 'KB', 'MB', 'GB', 'TB'];
  const power = Math.min(Math.floor(Math.log2(Math.max(bytes, 1)) / 10), units.length - 1);
  return `${formatNumber(Number((bytes / 1024 ** power).toFixed(1)))} ${units[power]}`;
}

function formatRelative(date: Date): string {
  const seconds = (date.getTime() - serverNow()) / 1000;
  const unit = timeUnits.find(([, length]) => Math.abs(seconds) >= length);
  return unit ? relativeFormat.format(Math.round(seconds / unit[1]), unit[0]) : 'just now';
}

// An RFC 3339 time in the browser's time zone, or as "3 hours ago".
export function Time({
  value,
  relative,
}: {
  value: string | null | undefined;
  relative?: boolean;
}) {
  if (!value) return <span className="quiet">never</span>;
  const date = new Date(value);
  if (Number.isNaN(date.getTime())) return <>{value}</>;
  const absolute = dateTimeFormat.format(date);
  return (
    <time dateTime={value} title={relative ? absolute : formatRelative(date)}>
      {relative ? formatRelative(date) : absolute}
    </time>
  );
}
