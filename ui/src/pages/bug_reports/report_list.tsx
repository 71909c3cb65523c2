import { Link } from 'wouter';

import { useGet } from '../../api/queries';
import { Time } from '../../components/format';
import { Panel } from '../../components/page';
import { Pager, usePaging, useUrlParams } from '../../components/paging';
import { Query } from '../../components/states';
import { Table } from '../../components/table';
import { LabelBadge, type Report, optionsOf, reportStatuses, severities } from './report';

export function ReportList() {
  const [params, update] = useUrlParams();
  const status = params.get('status') ?? '';
  const paging = usePaging();
  const { limit, offset } = paging;
  const query = useGet<{ reports: Report[] }>(
    '/bug-reports',
    { status, limit: limit + 1, offset },
    { keepPrevious: true },
  );

  return (
    <Panel
      actions={
        <select
          className="filter"
          aria-label="Status"
          value={status}
          onChange={({ target }) => update({ status: target.value })}
        >
          <option value="">Any status</option>
          {optionsOf(reportStatuses).map(({ value, label }) => (
            <option key={value} value={value}>
              {label}
            </option>
          ))}
        </select>
      }
    >
      <Query query={query}>
        {({ reports }) => (
          <>
            <Table
              label="Bug reports"
              stacked
              rows={reports.slice(0, limit)}
              rowKey={(report) => report.id}
              empty={
                status
                  ? 'No report has this status.'
                  : `Nobody has reported a bug. Players can do so without signing in at ${location.origin}/report-bug.`
              }
              columns={[
                { header: 'No.', kind: 'detail', wideOnly: true, cell: ({ id }) => id },
                {
                  header: 'Summary',
                  kind: 'main',
                  cell: ({ id, title }) => (
                    <div className="entry">
                      <Link to={`/${id}`}>{title}</Link>
                    </div>
                  ),
                },
                {
                  header: 'Status',
                  cell: ({ status }) => <LabelBadge labels={reportStatuses} value={status} />,
                },
                {
                  header: 'Severity',
                  cell: ({ severity }) => <LabelBadge labels={severities} value={severity} />,
                },
                {
                  header: 'Reported',
                  kind: 'detail',
                  cell: ({ created_at }) => <Time value={created_at} relative />,
                },
              ]}
            />
            <Pager paging={paging} hasMore={reports.length > limit} />
          </>
        )}
      </Query>
    </Panel>
  );
}
