import { useState } from 'react';
import { Link } from 'wouter';

import { usePlayerGroups } from '../../api/fleet';
import { useGet } from '../../api/queries';
import { Button } from '../../components/button';
import { Checkbox } from '../../components/fields';
import { Time } from '../../components/format';
import { withoutColors } from '../../components/game_text';
import { Level } from '../../components/level';
import { Panel } from '../../components/page';
import {
  Pager,
  SearchBox,
  matchesSearch,
  usePaging,
  useSearchText,
  useUrlParams,
} from '../../components/paging';
import { Badge, Query } from '../../components/states';
import { Table } from '../../components/table';
import { Tabs } from '../../components/tabs';
import { AddToGroupDialog, Identity, type PlayerIdentity } from '../player_groups/members';
import { GroupOrder } from './group_order';
import type { ServerProps } from './server_state';

interface EffectiveUser extends PlayerIdentity {
  group_bits: bigint;
  source: string;
  player_group_id: number | null;
}

interface KnownUser extends EffectiveUser {
  auth: string | null;
  ip: string | null;
  last_seen: string | null;
  banned: boolean;
  evasion: string[]; // what the player shares with a banned one
}

const evasionLabels: Record<string, string> = {
  guid: 'GUID',
  ip: 'address',
  auth: 'account',
  alias: 'name',
};

export default function Users({ server }: ServerProps) {
  return (
    <Tabs
      label="Users"
      tabs={[
        { path: '/rights', label: 'With rights', content: <EffectiveUsers server={server} /> },
        { path: '/known', label: 'Known players', content: <KnownUsers server={server} /> },
        { path: '/groups', label: 'Player groups', content: <GroupOrder server={server} /> },
      ]}
    />
  );
}

function EffectiveUsers({ server }: ServerProps) {
  const query = useGet<{ users: EffectiveUser[] }>(`/servers/${server.id}/users`);
  const highestFirst = (a: EffectiveUser, b: EffectiveUser) => Number(b.group_bits - a.group_bits);
  return (
    <Panel description="Levels given in the game are listed under Known players.">
      <Query query={query}>
        {({ users }) => (
          <Table
            label="Players with rights"
            stacked
            rows={[...users].sort(highestFirst)}
            rowKey={(user) => user.client_guid}
            empty="Nobody has rights on this server. Assign a player group to it."
            columns={[
              { header: 'Player', kind: 'main', cell: (user) => <Identity player={user} /> },
              { header: 'Level', cell: (user) => <Level bits={user.group_bits} /> },
              {
                header: 'Granted by',
                cell: ({ source, player_group_id }) =>
                  player_group_id ? (
                    <Link to={`~/player-groups/${player_group_id}`}>{source}</Link>
                  ) : (
                    <span className="quiet">Fleet level</span>
                  ),
              },
            ]}
          />
        )}
      </Query>
    </Panel>
  );
}

function isMarked({ banned, evasion }: KnownUser): boolean {
  return banned || evasion.length > 0;
}

function Marks({ user }: { user: KnownUser }) {
  if (user.banned) return <Badge tone="danger">Banned</Badge>;
  if (user.evasion.length === 0) return null;
  const shared = user.evasion.map((kind) => evasionLabels[kind] ?? kind).join(', ');
  return <Badge tone="warning">Evasion? Same {shared}</Badge>;
}

function KnownUsers({ server }: ServerProps) {
  const query = useGet<{ users: KnownUser[] }>(`/servers/${server.id}/known-users`);
  const hasGroups = Boolean(usePlayerGroups().data?.player_groups.length);
  const [params, update] = useUrlParams();
  const search = useSearchText();
  const paging = usePaging();
  const [selected, setSelected] = useState<KnownUser | null>(null);

  // Marks come from bans in the master's own database, to which the bots add none.
  const hasMarks = query.data?.users.some(isMarked) ?? false;
  const markedOnly = hasMarks && params.has('marked');
  const matching = (query.data?.users ?? []).filter(
    (user) =>
      (!markedOnly || isMarked(user)) &&
      matchesSearch(
        search,
        withoutColors(user.client_name ?? ''),
        user.client_guid,
        user.ip ?? '',
        user.auth ?? '',
      ),
  );

  return (
    <Panel
      description={
        hasMarks &&
        'Marks refer to bans in the master’s own database only, not to those on the bots.'
      }
      actions={
        <>
          {hasMarks && (
            <Checkbox
              label="Marked only"
              checked={markedOnly}
              onChange={() => update({ marked: markedOnly ? undefined : 1 })}
            />
          )}
          <SearchBox label="Search players" />
        </>
      }
    >
      <Query query={query}>
        {({ users }) => (
          <>
            <Table
              label="Known players"
              stacked
              rows={matching.slice(paging.offset, paging.offset + paging.limit)}
              rowKey={(user) => user.client_guid}
              empty={users.length > 0 ? 'No player matches.' : 'Nobody has played here yet.'}
              columns={[
                {
                  header: 'Player',
                  kind: 'main',
                  cell: (user) => (
                    <>
                      <Identity player={user} />
                      <Marks user={user} />
                    </>
                  ),
                },
                {
                  header: 'Level',
                  cell: (user) => (
                    <>
                      <Level bits={user.group_bits} />{' '}
                      {user.source === 'Server' && user.player_group_id === null && (
                        <Badge>In-game level at last visit</Badge>
                      )}
                    </>
                  ),
                },
                { header: 'Account', kind: 'detail', wideOnly: true, cell: (user) => user.auth },
                { header: 'Address', kind: 'detail', cell: (user) => user.ip },
                {
                  header: 'Last seen',
                  kind: 'detail',
                  wideOnly: true,
                  cell: (user) => <Time value={user.last_seen} relative />,
                },
                {
                  header: 'Actions',
                  kind: 'actions',
                  hidden: !hasGroups,
                  cell: (user) => (
                    <Button small onClick={() => setSelected(user)}>
                      Add to group
                    </Button>
                  ),
                },
              ]}
            />
            <Pager paging={paging} total={matching.length} />
          </>
        )}
      </Query>
      {selected && <AddToGroupDialog player={selected} onClose={() => setSelected(null)} />}
    </Panel>
  );
}
