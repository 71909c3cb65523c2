import { Link } from 'wouter';

import { type ManagedServer, hasReachedGame, isOnline, useServers } from '../../api/fleet';
import { useIsAdmin } from '../../api/session';
import { formatCount } from '../../components/format';
import { GameText, withoutColors } from '../../components/game_text';
import { Page, Panel } from '../../components/page';
import { SearchBox, matchesSearch, useSearchText } from '../../components/paging';
import { Gauge } from '../../components/progress';
import { Query } from '../../components/states';
import { type Column, Table } from '../../components/table';
import { LastSeen, type ServerProps, ServerState, serverAddress } from './server_state';

function Occupancy({ server: { player_count, max_clients } }: ServerProps) {
  return <Gauge text={`${player_count} / ${max_clients}`} value={player_count} max={max_clients} />;
}

export const serverColumns: Column<ManagedServer>[] = [
  {
    header: 'Server',
    kind: 'main',
    cell: (server) => (
      <div className="entry">
        <Link to={`~/servers/${server.id}`}>
          <GameText text={server.name} />
        </Link>
        <small>{serverAddress(server)}</small>
      </div>
    ),
  },
  { header: 'State', cell: (server) => <ServerState server={server} /> },
  {
    header: 'Map',
    cell: (server) =>
      isOnline(server) ? (
        server.current_map
      ) : (
        <span className="quiet">
          <LastSeen server={server} />
        </span>
      ),
  },
  {
    header: 'Players',
    kind: 'number',
    cell: (server) => isOnline(server) && hasReachedGame(server) && <Occupancy server={server} />,
  },
];

const versionColumn: Column<ManagedServer> = {
  header: 'Version',
  kind: 'detail',
  wideOnly: true,
  cell: ({ version, build_hash }) => <span title={build_hash}>{version}</span>,
};

function summary(servers: ManagedServer[]): string {
  const connected = servers.filter(isOnline);
  const online = connected.filter(hasReachedGame);
  const waiting = connected.length - online.length;
  const players = online.reduce((sum, server) => sum + server.player_count, 0);
  return [
    `${online.length} of ${servers.length} online`,
    waiting > 0 && `${waiting} waiting`,
    formatCount(players, 'player'),
  ]
    .filter(Boolean)
    .join(' · ');
}

export function ServerList() {
  const isAdmin = useIsAdmin();
  const query = useServers();
  const search = useSearchText();
  const matches = ({ name, address, current_map }: ManagedServer) =>
    matchesSearch(search, withoutColors(name), address, current_map ?? '');

  return (
    <Page
      title="Servers"
      subtitle={query.data && summary(query.data.servers)}
      actions={
        isAdmin && (
          <Link className="button primary" to="/connect">
            Add server
          </Link>
        )
      }
    >
      <Panel actions={<SearchBox label="Search by name, address or map" />}>
        <Query query={query}>
          {({ servers }) => (
            <Table
              label="Servers"
              stacked
              rows={servers.filter(matches)}
              rowKey={(server) => server.id}
              columns={[...serverColumns, versionColumn]}
              empty={
                servers.length > 0
                  ? 'No server matches the search.'
                  : 'No bot is connected to this master yet. An administrator connects one with “Add server”, or installs one on a hub.'
              }
            />
          )}
        </Query>
      </Panel>
    </Page>
  );
}
