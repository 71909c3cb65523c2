import type { ReactNode } from 'react';

import { GameText, PlayerName } from '../../components/game_text';
import type { NamedEvent } from './slot_names';

// Events that are shown as the player's name, this text, and the event's own text if it has one.
const playerEvents: Record<string, string> = {
  EVT_CLIENT_CONNECT: 'joined',
  EVT_CLIENT_DISCONNECT: 'left',
  EVT_CLIENT_CALLVOTE: 'called a vote',
  EVT_CLIENT_WARN: 'was warned',
  EVT_CLIENT_KICK: 'was kicked',
  EVT_CLIENT_BAN_TEMP: 'was banned temporarily',
  EVT_CLIENT_BAN: 'was banned',
};

const teamNames: Record<string, string> = { Red: 'Red', Blue: 'Blue', Spectator: 'the spectators' };

// Null for events that are not shown. Kills, hits and flags are so frequent that they would hide
// everything else.
export function eventText(event: NamedEvent): ReactNode {
  const player = <PlayerName name={event.client_name} />;
  const text = typeof event.data === 'string' ? event.data : '';
  switch (event.type) {
    case 'EVT_CLIENT_NAME_CHANGE':
      return (
        <>
          <PlayerName name={event.old_name} /> is now <PlayerName name={text} />
        </>
      );
    case 'EVT_CLIENT_TEAM_CHANGE':
      return teamNames[text] ? (
        <>
          {player} went to {teamNames[text]}
        </>
      ) : null;
    case 'EVT_CLIENT_KILL_TEAM':
      return (
        <>
          {player} killed teammate <PlayerName name={event.target_name} />
        </>
      );
    case 'EVT_GAME_MAP_CHANGE':
      return (
        <>
          New map: <b>{(event.data as { new_map: string }).new_map}</b>
        </>
      );
    case 'EVT_GAME_ROUND_END':
      return text === 'Draw' ? 'The round was a draw' : `${text} won the round`;
  }
  const action = playerEvents[event.type];
  if (!action) return null;
  return (
    <>
      {player} {action}
      {text && (
        <>
          : <GameText text={text} />
        </>
      )}
    </>
  );
}
