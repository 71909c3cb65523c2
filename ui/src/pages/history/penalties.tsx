import { api, serverNow } from '../../api/client';
import { useIsMaster } from '../../api/queries';
import { useServerQuery } from '../../api/server_source';
import { useIsAdmin } from '../../api/session';
import type { Penalty } from '../../api/types';
import { ConfirmButton } from '../../components/confirm';
import { Time, formatCount } from '../../components/format';
import { GameText } from '../../components/game_text';
import { Panel } from '../../components/page';
import { Pager, usePaging } from '../../components/paging';
import { PlayerLink } from '../../components/player_link';
import { Badge, Query } from '../../components/states';
import { Table } from '../../components/table';

export const bansStayOnBots =
  'Each bot keeps its bans and other penalties in its own database, so they do not appear here. Use !lastbans and !unban in the game.';

function hasExpired({ time_expire }: Penalty): boolean {
  return time_expire !== null && Date.parse(time_expire) <= serverNow();
}

export function isActiveBan(penalty: Penalty): boolean {
  return penalty.penalty_type.endsWith('Ban') && !penalty.inactive && !hasExpired(penalty);
}

function Status({ penalty }: { penalty: Penalty }) {
  if (penalty.inactive) return <Badge>Lifted</Badge>;
  if (hasExpired(penalty)) return <Badge>Expired</Badge>;
  const tone = isActiveBan(penalty) ? 'danger' : 'warning';
  if (penalty.time_expire)
    return (
      <Badge tone={tone}>
        Ends <Time value={penalty.time_expire} relative />
      </Badge>
    );
  return isActiveBan(penalty) && <Badge tone={tone}>Permanent</Badge>;
}

export function LiftBansButton({ playerId, small }: { playerId: number; small?: boolean }) {
  return (
    <ConfirmButton
      label="Lift bans"
      button={{ small }}
      title="Lift all bans?"
      confirmLabel="Lift bans"
      onConfirm={() =>
        api.post<{ disabled_bans: number; disabled_tempbans: number }>(
          `/penalties/${playerId}/disable`,
        )
      }
      success={(result) =>
        `Lifted ${formatCount(result.disabled_bans + result.disabled_tempbans, 'ban')}.`
      }
    >
      Every permanent and temporary ban of <PlayerLink id={playerId} /> ends now. The player can
      join again.
    </ConfirmButton>
  );
}

interface PenaltyTableProps {
  penalties: Penalty[];
  empty: string;
  ofAllPlayers?: boolean;
}

export function PenaltyTable({ penalties, empty, ofAllPlayers }: PenaltyTableProps) {
  const isAdmin = useIsAdmin();
  const isMaster = useIsMaster();
  return (
    <Table
      label="Penalties"
      stacked
      rows={penalties}
      rowKey={(penalty) => penalty.id}
      empty={empty}
      columns={[
        {
          header: 'Player',
          hidden: !ofAllPlayers,
          cell: (penalty) => <PlayerLink id={penalty.client_id} />,
        },
        {
          header: 'Type',
          hidden: ofAllPlayers,
          cell: ({ penalty_type }) => (
            <b>{penalty_type === 'TempBan' ? 'Temporary ban' : penalty_type}</b>
          ),
        },
        { header: 'Status', cell: (penalty) => <Status penalty={penalty} /> },
        {
          header: 'Reason',
          kind: 'main',
          cell: ({ reason }) => reason && <GameText text={reason} />,
        },
        {
          header: 'By',
          wideOnly: true,
          cell: ({ admin_id }) =>
            admin_id ? <PlayerLink id={admin_id} /> : <span className="quiet">Bot or web</span>,
        },
        { header: 'Time', kind: 'detail', cell: (penalty) => <Time value={penalty.time_add} /> },
        {
          header: 'Actions',
          kind: 'actions',
          hidden: !ofAllPlayers || !isAdmin || isMaster,
          cell: (penalty) =>
            isActiveBan(penalty) && <LiftBansButton small playerId={penalty.client_id} />,
        },
      ]}
    />
  );
}

export function Bans() {
  const paging = usePaging();
  const isMaster = useIsMaster();
  // The API has a limit but no offset, so a page is cut from the newest bans up to its end.
  const end = paging.offset + paging.limit;
  const bans = useServerQuery(['bans', end], (source) => source.bans(end + 1), {
    keepPrevious: true,
  });
  const empty = isMaster ? bansStayOnBots : 'Nobody has been banned.';
  return (
    <Panel
      description={
        !isMaster &&
        'A player’s page also lists the warnings, kicks and mutes that admins gave in the game. Those given in this interface are in the audit log only.'
      }
    >
      <Query query={bans}>
        {(rows) => (
          <>
            <PenaltyTable penalties={rows.slice(paging.offset, end)} empty={empty} ofAllPlayers />
            <Pager paging={paging} hasMore={rows.length > end} />
          </>
        )}
      </Query>
    </Panel>
  );
}
