import { useEffect, useRef, useState, useSyncExternalStore } from 'react';
import uPlot from 'uplot';
import 'uplot/dist/uPlot.min.css';

import { serverNow } from '../api/client';
import { Time, formatNumber } from './format';

interface ChartProps {
  title: string;
  times: number[]; // UNIX seconds, ascending
  values: (number | null)[]; // null interrupts the line
  span: number; // seconds up to now that the time axis covers
  unit?: string;
  ceiling: number; // the value axis reaches at least this far
}

const height = 170;
const darkTheme = matchMedia('(prefers-color-scheme: dark)');
const hourFormat = new Intl.DateTimeFormat(undefined, { timeStyle: 'short', hourCycle: 'h23' });
const dayFormat = new Intl.DateTimeFormat(undefined, { month: 'short', day: 'numeric' });

function subscribeToTheme(listener: () => void) {
  darkTheme.addEventListener('change', listener);
  return () => darkTheme.removeEventListener('change', listener);
}

function plotOptions(element: HTMLElement, span: number, ceiling: number): uPlot.Options {
  // A canvas cannot refer to CSS variables.
  const color = (token: string) => getComputedStyle(element).getPropertyValue(token);
  const axis = { stroke: color('--quiet'), font: '12px system-ui', ticks: { show: false } };
  const format = span > 2 * 86_400 ? dayFormat : hourFormat;
  return {
    width: element.clientWidth,
    height,
    legend: { show: false },
    cursor: { y: false, drag: { x: false } },
    scales: {
      x: { range: () => [serverNow() / 1000 - span, serverNow() / 1000] },
      y: { range: (_plot, _min, max) => [0, Math.max(ceiling, max)] },
    },
    axes: [
      {
        ...axis,
        size: 30,
        space: 70,
        grid: { show: false },
        values: (_, ticks) => ticks.map((tick) => format.format(tick * 1000)),
      },
      { ...axis, size: 40, space: 25, grid: { stroke: color('--line'), width: 1 } },
    ],
    series: [
      {},
      {
        stroke: color('--accent'),
        fill: `${color('--accent')}26`,
        width: 1.5,
        points: { space: 100 },
      },
    ],
  };
}

// One measurement over time. The caption shows the latest value, or the one under the pointer.
export function Chart({ title, times, values, span, unit = '', ceiling }: ChartProps) {
  const container = useRef<HTMLDivElement>(null);
  const plot = useRef<uPlot>(null);
  const [hovered, setHovered] = useState<number | null>(null);
  const isDark = useSyncExternalStore(subscribeToTheme, () => darkTheme.matches);

  useEffect(() => {
    const element = container.current!;
    const hooks = { setCursor: [({ cursor }: uPlot) => setHovered(cursor.idx ?? null)] };
    const options = { ...plotOptions(element, span, ceiling), hooks };
    const created = (plot.current = new uPlot(options, [times, values], element));
    const observer = new ResizeObserver(() =>
      created.setSize({ width: element.clientWidth, height }),
    );
    observer.observe(element);
    return () => {
      observer.disconnect();
      created.destroy();
    };
  }, [span, ceiling, isDark]);
  useEffect(() => plot.current!.setData([times, values]), [times, values]);

  const index = Math.min(hovered ?? Infinity, values.length - 1);
  const format = (value: number | null) => (value === null ? '–' : formatNumber(value) + unit);
  const peak = values.reduce<number>((highest, value) => Math.max(highest, value ?? 0), 0);
  return (
    <figure className="chart">
      <figcaption>
        <span>{title}</span>
        <b>{format(values[index])}</b>
        <small className="quiet">
          {hovered === null ? (
            `peak ${format(peak)}`
          ) : (
            <Time value={new Date(times[index] * 1000).toISOString()} />
          )}
        </small>
      </figcaption>
      <div ref={container} aria-hidden="true" />
    </figure>
  );
}
