import type { ReactNode } from 'react';

// Text from the game, with its colour codes (a caret and a digit) rendered. <bdi> keeps
// right-to-left characters from reordering the surrounding text.
export function GameText({ text }: { text: string }) {
  const [start, ...colored] = text.split(/\^(\d)/);
  const runs: ReactNode[] = [start];
  for (let i = 0; i < colored.length; i += 2) {
    runs.push(
      <span key={i} className={`color-${colored[i]}`}>
        {colored[i + 1]}
      </span>,
    );
  }
  return <bdi>{runs}</bdi>;
}

export function PlayerName({ name }: { name: string | null }) {
  const isVisible = name !== null && withoutColors(name).trim() !== '';
  return <b className="player-name">{isVisible ? <GameText text={name} /> : '(no name)'}</b>;
}

export function withoutColors(text: string): string {
  return text.replace(/\^\d/g, '');
}
