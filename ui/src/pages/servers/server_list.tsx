import { Link } from 'wouter';

import { type ManagedServer, isOnline, useServers } from '../../api/fleet';
import { useIsAdmin } from '../../api/session';
import { Time, formatCount } from '../../components/format';
import { GameText, withoutColors } from '../../components/game_text';
import { Page, Panel } from '../../components/page';
import { SearchBox, matchesSearch, useSearchText } from '../../components/paging';
import { Query } from '../../components/states';
import { type Column, Table } from '../../components/table';
import { ServerState, serverAddress } from './server_state';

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
          last seen <Time value={server.last_seen} relative />
        </span>
      ),
  },
  {
    header: 'Players',
    kind: 'number',
    cell: (server) =>
      isOnline(server) && server.port > 0 && `${server.player_count} / ${server.max_clients}`,
  },
];

const versionColumn: Column<ManagedServer> = {
  header: 'Version',
  kind: 'detail',
  wideOnly: true,
  cell: ({ version, build_hash }) => <span title={build_hash}>{version}</span>,
};

function summary(servers: ManagedServer[]): string {
  const online = servers.filter(isOnline);
  const players = online.reduce((sum, server) => sum + server.player_count, 0);
  return `${online.length} of ${servers.length} online · ${formatCount(players, 'player')}`;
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
