import type { ComponentChild } from 'preact';

// A text from the game, in its colours: a caret and a digit change the colour of what follows. It
// cannot turn around the direction of the text beside it.
export function GameText({ text }: { text: string }) {
  const [start, ...colored] = text.split(/\^(\d)/);
  const runs: ComponentChild[] = [start];
  for (let i = 0; i < colored.length; i += 2) {
    runs.push(<span class={`color-${colored[i]}`}>{colored[i + 1]}</span>);
  }
  return <bdi>{runs}</bdi>;
}

export function PlayerName({ name }: { name: string | null }) {
  const isVisible = name !== null && withoutColors(name).trim() !== '';
  return <b class="player">{isVisible ? <GameText text={name} /> : '(no name)'}</b>;
}

export function withoutColors(text: string) {
  return text.replace(/\^\d/g, '');
}
