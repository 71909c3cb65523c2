import { useGet } from '../../api/queries';
import type { PlayerStats, WeaponStats } from '../../api/types';
import { formatNumber } from '../../components/format';
import { Page, Panel } from '../../components/page';
import { Pager, usePaging } from '../../components/paging';
import { PlayerLink } from '../../components/player_link';
import { Query } from '../../components/states';
import { type Column, Table } from '../../components/table';
import { Tabs } from '../../components/tabs';
import { Totals } from './totals';
import { Bar, WeaponTable, noStatistics } from './weapon_table';

interface MapStats {
  name: string;
  kills: number;
  rounds: number;
  suicides?: number;
}

export default function StatisticsPage() {
  return (
    <Page title="Statistics">
      <Panel>
        <Totals />
      </Panel>
      <Tabs
        label="Statistics"
        tabs={[
          { path: '/leaderboard', label: 'Leaderboard', content: <Leaderboard /> },
          { path: '/weapons', label: 'Weapons', content: <Weapons /> },
          { path: '/maps', label: 'Maps', content: <Maps /> },
        ]}
      />
    </Page>
  );
}

// Left out when the store does not report the figure.
function countColumn<Row>(
  rows: Row[],
  header: string,
  key: keyof Row,
  wideOnly = false,
): Column<Row> {
  return {
    header,
    kind: 'number',
    wideOnly,
    hidden: rows[0]?.[key] === undefined,
    cell: (row) => formatNumber(Math.round(row[key] as number)),
  };
}

function Leaderboard() {
  const paging = usePaging();
  const { limit, offset } = paging;
  const query = useGet<{ leaderboard: PlayerStats[] }>(
    '/stats/leaderboard',
    { limit: limit + 1, offset },
    { keepPrevious: true },
  );
  return (
    <Panel>
      <Query query={query}>
        {({ leaderboard: rows }) => (
          <>
            <Table
              label="Leaderboard"
              rows={rows.slice(0, limit)}
              rowKey={(_, index) => index}
              empty={noStatistics}
              columns={[
                { header: 'Rank', kind: 'number', cell: (_, index) => offset + index + 1 },
                {
                  header: 'Player',
                  kind: 'main',
                  cell: (row) => <PlayerLink id={row.client_id} name={row.name} />,
                },
                countColumn(rows, 'Skill', 'skill'),
                countColumn(rows, 'Kills', 'kills'),
                countColumn(rows, 'Deaths', 'deaths', true),
                { header: 'Ratio', kind: 'number', cell: (row) => row.ratio.toFixed(2) },
                countColumn(rows, 'Best streak', 'winstreak', true),
                countColumn(rows, 'Team kills', 'teamkills', true),
                countColumn(rows, 'Rounds', 'rounds', true),
              ]}
            />
            <Pager paging={paging} hasMore={rows.length > limit} />
          </>
        )}
      </Query>
    </Panel>
  );
}

function Weapons() {
  const query = useGet<{ weapons: WeaponStats[] }>('/stats/weapons');
  return (
    <Panel>
      <Query query={query}>{({ weapons }) => <WeaponTable weapons={weapons} />}</Query>
    </Panel>
  );
}

function Maps() {
  const query = useGet<{ maps: MapStats[] }>('/stats/maps');
  return (
    <Panel>
      <Query query={query}>
        {({ maps }) => (
          <Table
            label="Maps"
            rows={maps}
            rowKey={(_, index) => index}
            empty={noStatistics}
            columns={[
              {
                header: 'Map',
                kind: 'main',
                cell: ({ name, rounds }) => (
                  <>
                    {name}
                    <Bar value={rounds} maximum={maps[0].rounds} />
                  </>
                ),
              },
              countColumn(maps, 'Rounds', 'rounds'),
              countColumn(maps, 'Kills', 'kills'),
              countColumn(maps, 'Suicides', 'suicides'),
            ]}
          />
        )}
      </Query>
    </Panel>
  );
}
