import { useGet, useIsMaster } from '../../api/queries';
import type { AuditEntry } from '../../api/types';
import { Time } from '../../components/format';
import { Panel } from '../../components/page';
import { Pager, usePaging } from '../../components/paging';
import { Badge, Query } from '../../components/states';
import { Table } from '../../components/table';

const masterScope =
  'Changes to the master’s own settings, pairing, map defaults, bug reports and the group on a player’s page. Nothing done to servers, hubs, player groups or accounts is recorded: no kick, ban or console command.';
const standaloneScope =
  'Kicks, bans, mutes, console commands and changes to maps and settings made in this interface. Chat messages and changes to accounts are not recorded.';

export function AuditLog() {
  const isMaster = useIsMaster();
  const paging = usePaging(50);
  const { limit, offset } = paging;
  const log = useGet<{ entries: AuditEntry[] }>(
    '/audit-log',
    { limit: limit + 1, offset },
    { keepPrevious: true },
  );
  return (
    <Panel description={isMaster ? masterScope : standaloneScope}>
      <Query query={log}>
        {({ entries }) => (
          <>
            <Table
              label="Audit log"
              stacked
              rows={entries.slice(0, limit)}
              rowKey={(entry) => entry.id}
              empty="Nothing has been recorded yet."
              columns={[
                {
                  header: 'Time',
                  kind: 'detail',
                  cell: (entry) => <Time value={entry.created_at} />,
                },
                { header: 'Account', cell: (entry) => <b>{entry.admin_username}</b> },
                {
                  header: 'Action',
                  cell: (entry) => <Badge>{entry.action.replaceAll('_', ' ')}</Badge>,
                },
                { header: 'Details', kind: 'main', cell: (entry) => entry.detail },
              ]}
            />
            <Pager paging={paging} hasMore={entries.length > limit} />
          </>
        )}
      </Query>
    </Panel>
  );
}
