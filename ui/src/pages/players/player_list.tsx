import { groupOfLevel, levelOfBits } from '../../api/levels';
import { useGet, useGroups, useIsMaster } from '../../api/queries';
import { Checkbox } from '../../components/fields';
import { Time } from '../../components/format';
import { Page, Panel } from '../../components/page';
import { Pager, SearchBox, usePaging, useSearchText, useUrlParams } from '../../components/paging';
import { PlayerLink } from '../../components/player_link';
import { Badge, Query } from '../../components/states';
import { type Sorting, Table } from '../../components/table';

// The search by former names reports only the required fields.
interface KnownPlayer {
  id: number;
  name: string;
  auth: string | null;
  group_bits: bigint;
  last_visit: string | null;
  ip?: string | null;
  time_add?: string;
  online?: boolean;
}

// The search by former names finds at most this many players by their name, and as many by a former one.
const searchLimit = 50;

function useSorting(defaultKey: string): Sorting {
  const [params, update] = useUrlParams();
  const key = params.get('sort') ?? defaultKey;
  const order = params.get('order') === 'asc' ? 'asc' : 'desc';
  const onSort = (sort: string) => {
    const isAscending = sort === key ? order === 'desc' : sort === 'name';
    update({ sort, order: isAscending ? 'asc' : 'desc' });
  };
  return { key, order, onSort };
}

// Bots report neither former names nor visits to a master.
export function PlayerList() {
  const isMaster = useIsMaster();
  const [params, update] = useUrlParams();
  const search = useSearchText();
  const paging = usePaging();
  const sorting = useSorting(isMaster ? 'time_add' : 'last_visit');
  const groups = useGroups();
  const includesAliases = !isMaster && params.has('aliases');
  const byAlias = includesAliases && search !== '';

  const { limit, offset } = paging;
  const players = useGet<{ clients: KnownPlayer[]; total?: number }>(
    byAlias ? '/clients/search' : '/clients',
    byAlias ? { q: search } : { search, limit, offset, sort_by: sorting.key, order: sorting.order },
    { keepPrevious: true },
  );

  return (
    <Page title="Players">
      <Panel
        actions={
          <>
            <SearchBox
              label={
                includesAliases ? 'Search by name or GUID' : 'Search by name, GUID or IP address'
              }
            />
            {!isMaster && (
              <Checkbox
                label="Include former names"
                checked={includesAliases}
                onChange={({ target }) => update({ aliases: target.checked ? 1 : undefined })}
              />
            )}
          </>
        }
      >
        <Query query={players}>
          {({ clients, total }) => (
            <>
              <Table
                label="Players"
                rows={clients}
                rowKey={(player) => player.id}
                sorting={byAlias ? undefined : sorting}
                empty={
                  search
                    ? `No player matches “${search}”.`
                    : 'Players appear here once they have joined a server.'
                }
                columns={[
                  {
                    header: 'Name',
                    kind: 'main',
                    sortKey: 'name',
                    cell: ({ id, name, online }) => (
                      <>
                        <PlayerLink id={id} name={name} />{' '}
                        {online && <Badge tone="success">Online</Badge>}
                      </>
                    ),
                  },
                  {
                    header: isMaster ? 'Fleet level' : 'Group',
                    cell: ({ group_bits }) => {
                      const level = levelOfBits(group_bits);
                      // Without a fleet level, a player may still have rights on some servers.
                      return isMaster && level === 0 ? null : groupOfLevel(groups, level)?.name;
                    },
                  },
                  { header: 'Game account', wideOnly: true, cell: (player) => player.auth },
                  {
                    header: 'IP address',
                    wideOnly: true,
                    hidden: byAlias,
                    cell: (player) => player.ip,
                  },
                  {
                    header: 'First seen',
                    wideOnly: !isMaster,
                    hidden: byAlias,
                    sortKey: 'time_add',
                    cell: (player) => <Time value={player.time_add} relative />,
                  },
                  {
                    header: 'Last seen',
                    hidden: isMaster,
                    sortKey: 'last_visit',
                    cell: ({ last_visit }) => last_visit && <Time value={last_visit} relative />,
                  },
                ]}
              />
              {total !== undefined && <Pager paging={paging} total={total} />}
              {byAlias && clients.length >= searchLimit && (
                <small className="quiet">More players may match. Enter more of the name.</small>
              )}
            </>
          )}
        </Query>
      </Panel>
    </Page>
  );
}
