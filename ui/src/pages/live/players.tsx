import { useState } from 'react';

import { groupOfLevel } from '../../api/levels';
import { useGroups } from '../../api/queries';
import type { LivePlayer, LiveState } from '../../api/server_source';
import { useIsAdmin } from '../../api/session';
import type { Team } from '../../api/types';
import { Button } from '../../components/button';
import { PlayerName, withoutColors } from '../../components/game_text';
import { Panel } from '../../components/page';
import { PlayerLink } from '../../components/player_link';
import { Badge, Empty, Loading } from '../../components/states';
import { PlayerActionsDialog } from './player_actions';

const teamTitles: Record<Team, string> = {
  Red: 'Red',
  Blue: 'Blue',
  Free: 'Playing',
  Spectator: 'Spectating',
  Unknown: 'Connecting',
};

// The connected players by team, highest score first.
export function Players({ state, hasFailed }: { state?: LiveState; hasFailed: boolean }) {
  const isAdmin = useIsAdmin();
  const [selected, setSelected] = useState<LivePlayer | null>(null);
  const players = state?.players ?? [];

  // Once the selected player has left, whoever takes the slot must not be affected.
  const [hasLeft, setHasLeft] = useState(false);
  const isPresent = players.some(
    ({ cid, guid }) => cid === selected?.cid && guid === selected.guid,
  );
  if (selected && state && !isPresent && !hasLeft) setHasLeft(true);
  const select = (player: LivePlayer) => {
    setSelected(player);
    setHasLeft(false);
  };

  return (
    <Panel title="Players" className="live-players">
      <div className="roster" tabIndex={0} role="group" aria-label="Connected players">
        {!state && !hasFailed && <Loading />}
        {players.length === 0 && (hasFailed || state) && (
          <Empty>
            {hasFailed ? 'The player list is not available.' : 'Nobody is on the server.'}
          </Empty>
        )}
        {players.length > 0 && (
          <table>
            <thead>
              <tr>
                <th scope="col" className="cell-number wide-only">
                  Slot
                </th>
                <th scope="col">Name</th>
                <th scope="col" className="cell-number">
                  Score
                </th>
                <th scope="col" className="cell-number">
                  Ping
                </th>
                {isAdmin && (
                  <th scope="col">
                    <span className="visually-hidden">Actions</span>
                  </th>
                )}
              </tr>
            </thead>
            {(Object.keys(teamTitles) as Team[]).map((team) => (
              <TeamRows
                key={team}
                team={team}
                players={players.filter((player) => player.team === team)}
                onSelect={isAdmin ? select : undefined}
              />
            ))}
          </table>
        )}
      </div>
      {selected && (
        <PlayerActionsDialog
          player={selected}
          hasLeft={hasLeft}
          onClose={() => setSelected(null)}
        />
      )}
    </Panel>
  );
}

interface TeamRowsProps {
  team: Team;
  players: LivePlayer[];
  onSelect?: (player: LivePlayer) => void;
}

function TeamRows({ team, players, onSelect }: TeamRowsProps) {
  const groups = useGroups();
  if (players.length === 0) return null;
  const ranked = [...players].sort((a, b) => b.score - a.score || Number(a.cid) - Number(b.cid));
  return (
    <tbody data-team={team}>
      <tr>
        <th scope="rowgroup" colSpan={5}>
          {teamTitles[team]} <span className="quiet">{players.length}</span>
        </th>
      </tr>
      {ranked.map((player) => (
        <tr key={player.cid}>
          <td className="cell-number quiet wide-only">{player.cid}</td>
          <td className="cell-main">
            {player.playerId ? (
              <PlayerLink id={player.playerId} name={player.name} />
            ) : (
              <PlayerName name={player.name} />
            )}{' '}
            {player.level > 0 && (
              <Badge>{groupOfLevel(groups, player.level)?.name ?? player.level}</Badge>
            )}
          </td>
          <td className="cell-number">{player.score}</td>
          <td className="cell-number quiet">{player.ping}</td>
          {onSelect && (
            <td className="cell-actions">
              <Button
                small
                aria-label={`Manage ${withoutColors(player.name)}`}
                onClick={() => onSelect(player)}
              >
                Manage
              </Button>
            </td>
          )}
        </tr>
      ))}
    </tbody>
  );
}
