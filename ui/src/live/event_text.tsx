import type { ComponentChildren } from 'preact';

import { GameText, PlayerName } from '../game_text';
import type { NamedEvent } from './names';

// What players do and what is done to them; the reason or the text follows.
const deeds: Record<string, string> = {
  EVT_CLIENT_CONNECT: 'joined',
  EVT_CLIENT_DISCONNECT: 'left',
  EVT_CLIENT_CALLVOTE: 'called a vote',
  EVT_CLIENT_WARN: 'was warned',
  EVT_CLIENT_KICK: 'was kicked',
  EVT_CLIENT_BAN_TEMP: 'was banned for a time',
  EVT_CLIENT_BAN: 'was banned',
};

const sides: Record<string, string> = { Red: 'Red', Blue: 'Blue', Spectator: 'the spectators' };

// The event in words; null for what an administrator need not know of. Kills, hits and flags are
// the game itself, and there are so many that they would bury the rest.
export function eventText(event: NamedEvent): ComponentChildren {
  const who = <PlayerName name={event.client_name} />;
  const text = typeof event.data === 'string' ? event.data : '';
  switch (event.type) {
    case 'EVT_CLIENT_NAME_CHANGE':
      return [<PlayerName name={event.old_name} />, ' is now ', <PlayerName name={text} />];
    case 'EVT_CLIENT_TEAM_CHANGE':
      return sides[text] ? [who, ` went to ${sides[text]}`] : null;
    case 'EVT_CLIENT_KILL_TEAM':
      return [who, ' killed team mate ', <PlayerName name={event.target_name} />];
    case 'EVT_GAME_MAP_CHANGE':
      return ['New map: ', <b>{(event.data as { new_map: string }).new_map}</b>];
    case 'EVT_GAME_ROUND_END':
      return `${text} won the round`;
  }
  const deed = deeds[event.type];
  if (!deed) return null;
  return text ? [who, ` ${deed}: `, <GameText text={text} />] : [who, ` ${deed}`];
}
