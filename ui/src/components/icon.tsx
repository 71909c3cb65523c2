// Outlines on a grid of 24 by 24.
const paths = {
  pulse: 'M3 12h4l3-7 4 14 3-7h4',
  terminal: 'M3 5h18v14H3zM7 10l3 2.5L7 15M13 15h4',
  people:
    'M9 5a3 3 0 1 0 0 6 3 3 0 0 0 0-6M3 19c0-6 12-6 12 0M16 5.5c3 .8 3 4.2 0 5M18 14.5q3 1.3 3 4.5',
  clock: 'M12 3a9 9 0 1 0 0 18 9 9 0 0 0 0-18M12 7v5l3.5 2',
  chart: 'M4 20h16M7 16v-5M12 16V5M17 16V9',
  map: 'M3 6l6-2 6 2 6-2v14l-6 2-6-2-6 2zM9 4v14M15 6v14',
  plug: 'M9 3v5M15 3v5M6 8h12v3a6 6 0 0 1-12 0zM12 17v4',
  sliders: 'M4 7h16M4 12h16M4 17h16M9 5v4M16 10v4M8 15v4',
  key: 'M7 8a4 4 0 1 0 0 8 4 4 0 0 0 0-8M11 12h10v4M17 12v3',
  server: 'M4 4h16v7H4zM4 13h16v7H4zM8 7.5h.1M8 16.5h.1',
  hub: 'M9 3h6v6H9zM3 16h6v5H3zM15 16h6v5h-6zM12 9v3.5M6 16v-3.5h12V16',
  shield: 'M12 3l8 3q0 12-8 15-8-3-8-15z',
  bug: 'M8 9a4 4 0 0 1 8 0v6a4 4 0 0 1-8 0zM3 12h18M4 6l4 3M20 6l-4 3M4 19l4-3M20 19l-4-3',
  menu: 'M4 7h16M4 12h16M4 17h16',
  close: 'M6 6l12 12M18 6L6 18',
  exit: 'M10 4H5v16h5M10 12h11M17 8l4 4-4 4',
  more: 'M5 12h.5M11.75 12h.5M18.5 12h.5',
  up: 'M6 15l6-6 6 6',
  down: 'M6 9l6 6 6-6',
  back: 'M15 6l-6 6 6 6',
  trash: 'M4 7h16M9 7V4h6v3M6 7l1 13h10l1-13',
  folder: 'M3 5h7l2 3h9v11H3z',
  file: 'M6 3h8l4 4v14H6zM14 3v4h4',
};

export type IconName = keyof typeof paths;

// Decorative: the surrounding control needs a label of its own.
export function Icon({ name }: { name: IconName }) {
  return (
    <svg className="icon" viewBox="0 0 24 24" aria-hidden="true">
      <path d={paths[name]} />
    </svg>
  );
}
