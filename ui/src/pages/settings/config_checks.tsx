import type { ReactNode } from 'react';

import type { ConfigCheck } from '../../api/types';
import { Badge, type Tone } from '../../components/states';
import { Table } from '../../components/table';

const statuses: Record<ConfigCheck['status'], { label: string; tone: Tone }> = {
  error: { label: 'Error', tone: 'danger' },
  warning: { label: 'Warning', tone: 'warning' },
  info: { label: 'Note', tone: 'neutral' },
  ok: { label: 'OK', tone: 'success' },
};

// The findings about a server.cfg, most severe first.
export function ConfigChecks({
  checks,
  action,
}: {
  checks: ConfigCheck[];
  action?: (check: ConfigCheck) => ReactNode;
}) {
  const severity = (check: ConfigCheck) => Object.keys(statuses).indexOf(check.status);
  return (
    <Table
      label="Checks"
      stacked
      rows={[...checks].sort((a, b) => severity(a) - severity(b))}
      rowKey={(_, index) => index}
      empty="There are no findings."
      columns={[
        {
          header: 'Result',
          cell: ({ status }) => (
            <Badge tone={statuses[status].tone}>{statuses[status].label}</Badge>
          ),
        },
        { header: 'Setting', cell: (check) => <code>{check.key}</code> },
        { header: 'Finding', kind: 'main', cell: (check) => check.message },
        { header: 'Fix', kind: 'actions', hidden: !action, cell: (check) => action?.(check) },
      ]}
    />
  );
}
