import { useState } from 'react';
import { Link } from 'wouter';

import { api } from '../../api/client';
import { groupOfLevel, levelOfBits } from '../../api/levels';
import { useGet, useGroups, useIsMaster } from '../../api/queries';
import { useServerQuery } from '../../api/server_source';
import { useIsAdmin } from '../../api/session';
import type { PlayerDetail, PlayerStats, WeaponStats } from '../../api/types';
import { Button } from '../../components/button';
import { SelectField } from '../../components/fields';
import { FormDialog } from '../../components/form';
import { Time, formatNumber } from '../../components/format';
import { GameText, PlayerName } from '../../components/game_text';
import { Facts, Page, Panel } from '../../components/page';
import { Badge, Empty, Query } from '../../components/states';
import { Table } from '../../components/table';
import { ChatTable } from '../history/chat_history';
import { LiftBansButton, PenaltyTable, bansStayOnBots, isActiveBan } from '../history/penalties';
import { WeaponTable } from '../statistics/weapon_table';

const back = { to: '/', label: 'Players' };

// Bots report no penalties, aliases, visits or statistics to a master.
export function PlayerPage({ id }: { id: number }) {
  const detail = useGet<PlayerDetail>(`/players/${id}`, {}, { refetchInterval: 15_000 });
  const isAdmin = useIsAdmin();
  const isMaster = useIsMaster();
  const [isChangingGroup, setIsChangingGroup] = useState(false);
  const client = detail.data?.client;
  const isBanned = !isMaster && detail.data?.penalties.some(isActiveBan);

  return (
    <Page
      title={client?.name || `Player ${id}`}
      back={back}
      subtitle={
        client && (
          <>
            {!isMaster && client.group_name}
            {detail.data?.live && <Badge tone="success">Online</Badge>}
            {isBanned && <Badge tone="danger">Banned</Badge>}
          </>
        )
      }
      actions={
        isAdmin &&
        client && (
          <>
            {isBanned && <LiftBansButton playerId={id} />}
            <Button onClick={() => setIsChangingGroup(true)}>
              {isMaster ? 'Change fleet level' : 'Change group'}
            </Button>
          </>
        )
      }
    >
      <Query query={detail}>
        {(player) => (
          <>
            {isMaster ? (
              <Identity player={player} />
            ) : (
              <div className="columns">
                <div className="stack">
                  <Identity player={player} />
                  <Aliases aliases={player.aliases} />
                </div>
                <div className="stack">
                  {player.live && <InGame player={player} />}
                  <Statistics id={id} />
                </div>
              </div>
            )}
            <Panel title="Penalties">
              <PenaltyTable
                penalties={player.penalties}
                empty={isMaster ? bansStayOnBots : 'This player has no recorded penalties.'}
              />
            </Panel>
            <RecentChat id={id} />
          </>
        )}
      </Query>
      {isChangingGroup && client && (
        <GroupDialog client={client} onClose={() => setIsChangingGroup(false)} />
      )}
    </Page>
  );
}

function Identity({ player: { client } }: { player: PlayerDetail }) {
  const isMaster = useIsMaster();
  return (
    <Panel title="Identity">
      <Facts
        items={{
          'Player id': !isMaster && client.id, // "@id" in the game's chat means another player
          GUID: <code>{client.guid}</code>,
          'Fleet level': isMaster && levelOfBits(client.group_bits) > 0 && client.group_name,
          'Game account': client.auth,
          'IP address': client.ip,
          'First seen': <Time value={client.time_add} />,
          'Last seen': !isMaster && client.last_visit && <Time value={client.last_visit} />,
        }}
      />
    </Panel>
  );
}

function InGame({ player: { client, live } }: { player: PlayerDetail }) {
  return (
    <Panel title="In the game">
      <Facts
        items={{
          Name: live?.current_name ? <GameText text={live.current_name} /> : null,
          Slot: client.cid,
          Team: client.team,
          Score: live?.score,
          Ping: live?.ping,
          Gear: live?.loadout?.map((item) => item.name).join(', ') || null,
        }}
      />
    </Panel>
  );
}

function Aliases({ aliases }: { aliases: PlayerDetail['aliases'] }) {
  return (
    <Panel title="Aliases">
      <Table
        label="Aliases"
        rows={aliases}
        rowKey={(alias) => alias.id}
        empty="This player has not used another name."
        columns={[
          { header: 'Name', kind: 'main', cell: ({ alias }) => <PlayerName name={alias} /> },
          { header: 'Times used', kind: 'number', cell: (alias) => alias.num_used },
          { header: 'Last used', cell: (alias) => <Time value={alias.time_edit} relative /> },
        ]}
      />
    </Panel>
  );
}

function Statistics({ id }: { id: number }) {
  const query = useGet<{ stats: PlayerStats | null; weapons: WeaponStats[] }>(
    `/stats/player/${id}`,
  );
  return (
    <Panel title="Statistics">
      <Query query={query}>
        {({ stats, weapons }) =>
          stats === null ? (
            <Empty>The database holds no statistics for this player.</Empty>
          ) : (
            <>
              <Facts
                figures
                items={{
                  Skill: formatNumber(Math.round(stats.skill)),
                  Kills: formatNumber(stats.kills),
                  Deaths: formatNumber(stats.deaths),
                  Ratio: stats.ratio.toFixed(2),
                  Assists: stats.assists,
                  'Team kills': stats.teamkills,
                  Suicides: stats.suicides,
                  Rounds: stats.rounds,
                }}
              />
              {weapons.length > 0 && <WeaponTable weapons={weapons} />}
            </>
          )
        }
      </Query>
    </Panel>
  );
}

function RecentChat({ id }: { id: number }) {
  const chat = useServerQuery(['player-chat', id], (source) =>
    source.chat({ limit: 10, client_id: id }),
  );
  return (
    <Panel
      title="Recent chat"
      actions={<Link to={`~/history/chat?player=${id}`}>All messages</Link>}
    >
      <Query query={chat}>
        {(messages) => (
          <ChatTable messages={messages} empty="No messages of this player are stored." />
        )}
      </Query>
    </Panel>
  );
}

function GroupDialog({ client, onClose }: { client: PlayerDetail['client']; onClose: () => void }) {
  const groups = useGroups();
  const isMaster = useIsMaster();
  return (
    <FormDialog
      title={isMaster ? 'Change fleet level' : 'Change group'}
      values={{ group_id: groupOfLevel(groups, levelOfBits(client.group_bits))?.id ?? null }}
      onSave={(edited) => api.put<{ group_name: string }>(`/players/${client.id}/group`, edited)}
      success={({ group_name }) =>
        isMaster
          ? `The fleet level ${group_name} was saved. Each bot gets it with its next heartbeat.`
          : `The player is now in the group ${group_name}.`
      }
      onClose={onClose}
    >
      <SelectField
        name="group_id"
        label={isMaster ? 'Fleet level' : 'Group'}
        hint={
          isMaster
            ? 'It holds on every server. A higher level from a player group or given in the game stays, on that server.'
            : 'The group decides which chat commands the player may use.'
        }
        options={groups.map(({ id, name, level }) => ({
          value: id,
          label: `${name} (level ${level})`,
        }))}
      />
    </FormDialog>
  );
}
