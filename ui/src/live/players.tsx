import { PlayerName } from '../game_text';
import { displayName } from './names';
import type { Player } from './use_live';

const teams = [
  { team: 'Red', title: 'Red' },
  { team: 'Blue', title: 'Blue' },
  { team: 'Free', title: 'Playing' },
  { team: 'Spectator', title: 'Watching' },
  { team: 'Unknown', title: 'Connecting' },
] as const;

// Who is on the server, by team, the best first. Null: not known yet.
export function Players({ players }: { players: Player[] | null }) {
  return (
    <section class="panel players" aria-labelledby="players-title">
      <h2 id="players-title">Players</h2>
      <div class="scroll" tabIndex={0} role="group" aria-labelledby="players-title">
        {players?.length === 0 && <p class="quiet">Nobody is on the server.</p>}
        {players && players.length > 0 && (
          <table>
            <thead>
              <tr>
                <th scope="col" class="number" title="The number of the player's slot">
                  Slot
                </th>
                <th scope="col">Name</th>
                <th scope="col" class="group">
                  Group
                </th>
                <th scope="col" class="number">
                  Score
                </th>
                <th scope="col" class="number">
                  Ping
                </th>
              </tr>
            </thead>
            {teams.map(({ team, title }) => (
              <Team
                key={team}
                team={team}
                title={title}
                players={players.filter((player) => player.team === team)}
              />
            ))}
          </table>
        )}
      </div>
    </section>
  );
}

interface TeamProps {
  team: Player['team'];
  title: string;
  players: Player[];
}

function Team({ team, title, players }: TeamProps) {
  if (players.length === 0) return null;
  const ranked = [...players].sort((a, b) => b.score - a.score || Number(a.cid) - Number(b.cid));
  return (
    <tbody class={`team-${team.toLowerCase()}`}>
      <tr>
        <th scope="rowgroup" colSpan={5}>
          {title} <span class="quiet">{players.length}</span>
        </th>
      </tr>
      {ranked.map((player) => (
        <tr key={player.cid}>
          <td class="number quiet">{player.cid}</td>
          <td class="name">
            <PlayerName name={displayName(player)} />
          </td>
          <td class="group quiet">{player.group_bits > 0 && player.group_name}</td>
          <td class="number">{player.score}</td>
          <td class="number">{player.ping}</td>
        </tr>
      ))}
    </tbody>
  );
}
