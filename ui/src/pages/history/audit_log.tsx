import { useServerQuery } from '../../api/server_source';
import type { AuditEntry } from '../../api/types';
import { Time } from '../../components/format';
import { Panel } from '../../components/page';
import { Pager, usePaging } from '../../components/paging';
import { Badge, Query } from '../../components/states';
import { Table } from '../../components/table';

function author({ admin_username, admin_user_id }: AuditEntry): string {
  return admin_username ?? (admin_user_id === null ? 'system' : `Account ${admin_user_id}`);
}

export function AuditLog() {
  const paging = usePaging(50);
  const { limit, offset } = paging;
  const log = useServerQuery(
    ['audit-log', offset],
    (source) => source.auditLog(limit + 1, offset),
    { keepPrevious: true },
  );
  return (
    <Panel>
      <Query query={log}>
        {(entries) => (
          <>
            <Table
              label="Audit log"
              stacked
              rows={entries.slice(0, limit)}
              rowKey={(entry) => entry.id}
              empty="What administrators do in this interface is recorded here."
              columns={[
                {
                  header: 'Time',
                  kind: 'detail',
                  cell: (entry) => <Time value={entry.created_at} />,
                },
                { header: 'Account', cell: (entry) => <b>{author(entry)}</b> },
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
