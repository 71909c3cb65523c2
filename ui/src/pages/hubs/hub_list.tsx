import { Link } from 'wouter';

import { type Hub, useHubs } from '../../api/fleet';
import { useGet } from '../../api/queries';
import { Time } from '../../components/format';
import { Page, Panel } from '../../components/page';
import { Gauge } from '../../components/progress';
import { Query } from '../../components/states';
import { type Column, Table } from '../../components/table';
import type { Sample } from './host';
import { HubState } from './hub_state';

type Percentage = 'cpu_pct' | 'mem_pct' | 'disk_pct';

function Usage({ hubId, of }: { hubId: number; of: Percentage }) {
  const query = useGet<Sample[]>(
    `/hubs/${hubId}/metrics`,
    { range: '1h' },
    { refetchInterval: 60_000 },
  );
  const value = query.data?.at(-1)?.[of];
  if (value === undefined) return <span className="quiet">–</span>;
  return <Gauge text={`${Math.round(value)} %`} value={value} max={100} />;
}

function usageColumn(header: string, of: Percentage): Column<Hub> {
  return { header, kind: 'number', cell: (hub) => <Usage hubId={hub.id} of={of} /> };
}

export function HubList() {
  return (
    <Page
      title="Hubs"
      subtitle="Hosts that run bots and game servers."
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
                usageColumn('CPU', 'cpu_pct'),
                usageColumn('Memory', 'mem_pct'),
                usageColumn('Disk', 'disk_pct'),
                {
                  header: 'Last seen',
                  kind: 'detail',
                  wideOnly: true,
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
