import { Link } from 'wouter';

import { useHubs } from '../../api/fleet';
import { Time } from '../../components/format';
import { Page, Panel } from '../../components/page';
import { Query } from '../../components/states';
import { Table } from '../../components/table';
import { HubState } from './hub_state';

export function HubList() {
  return (
    <Page
      title="Hubs"
      subtitle="Hosts on which this master installs and controls bots and game servers."
      actions={
        <Link className="button primary" to="/connect">
          Add hub
        </Link>
      }
    >
      <Panel>
        <Query query={useHubs()}>
          {(hubs) => (
            <Table
              label="Hubs"
              stacked
              rows={hubs}
              rowKey={(hub) => hub.id}
              empty="No hub is connected yet. “Add hub” shows the command to run on a host."
              columns={[
                {
                  header: 'Hub',
                  kind: 'main',
                  cell: ({ id, name, address }) => (
                    <div className="entry">
                      <Link to={`/${id}`}>{name}</Link>
                      {address !== '0.0.0.0' && <small>{address}</small>}
                    </div>
                  ),
                },
                { header: 'State', cell: (hub) => <HubState hub={hub} /> },
                {
                  header: 'Last seen',
                  kind: 'detail',
                  cell: (hub) => <Time value={hub.last_seen} relative />,
                },
                {
                  header: 'Version',
                  kind: 'detail',
                  wideOnly: true,
                  cell: (hub) => hub.hub_version,
                },
              ]}
            />
          )}
        </Query>
      </Panel>
    </Page>
  );
}
