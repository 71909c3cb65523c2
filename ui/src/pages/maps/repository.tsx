import { useState } from 'react';
import { Link } from 'wouter';

import { api } from '../../api/client';
import { useGet } from '../../api/queries';
import { useHasGameServer } from '../../api/server_source';
import { useIsAdmin } from '../../api/session';
import { ActionButton } from '../../components/button';
import { Time, formatBytes, formatCount } from '../../components/format';
import { Panel } from '../../components/page';
import { Pager, SearchBox, usePaging, useSearchText } from '../../components/paging';
import { Badge, Notice, Query } from '../../components/states';
import { Table } from '../../components/table';
import { useMapNames } from './change_map';
import { ImportButton } from './import_button';

interface RepositoryStatus {
  enabled: boolean;
  entry_count: number;
  last_refresh: string | null;
  sources: string[];
}

interface RepositoryEntry {
  filename: string;
  size: number | null;
  mtime: string | null;
}

export function Repository() {
  const isAdmin = useIsAdmin();
  const hasServer = useHasGameServer();
  const q = useSearchText();
  const paging = usePaging();
  const installed = new Set(useMapNames(hasServer).map((name) => `${name.toLowerCase()}.pk3`));
  // A refresh runs in the background and does not report its end, so the page polls after starting one.
  const [wasRefreshed, setWasRefreshed] = useState(false);
  const refetchInterval = wasRefreshed && 2_000;
  const status = useGet<RepositoryStatus>('/map-repo/status', {}, { refetchInterval }).data;
  const page = useGet<{ entries: RepositoryEntry[]; total: number }>(
    '/map-repo',
    { q, limit: paging.limit, offset: paging.offset },
    { keepPrevious: true, refetchInterval },
  );
  // The default sources are placeholders.
  const hasSource = status?.sources.some((source) => !source.includes('.invalid/'));
  const refresh = () => api.post('/map-repo/refresh').then(() => setWasRefreshed(true));

  return (
    <Panel
      title="Map repository"
      description={
        status && (
          <>
            {formatCount(status.entry_count, 'file')} · last refresh:{' '}
            <Time value={status.last_refresh} relative />
          </>
        )
      }
      actions={
        <>
          <SearchBox label="Search files" />
          {isAdmin && status?.enabled && hasSource && (
            <ActionButton
              action={refresh}
              success="The refresh has started. New files appear as they are found."
            >
              Refresh
            </ActionButton>
          )}
        </>
      }
    >
      {status?.enabled === false && (
        <Notice tone="warning">The map repository is disabled in the settings.</Notice>
      )}
      {status?.enabled && !hasSource && (
        <Notice tone="warning">
          The map repository has no source yet.{' '}
          {isAdmin && <Link to="~/settings/map-repository">Set one in the settings</Link>}
        </Notice>
      )}
      <Query query={page}>
        {({ entries, total }) => (
          <>
            <Table
              label="Repository files"
              rows={entries}
              rowKey={(entry) => entry.filename}
              empty={
                q
                  ? 'No file matches.'
                  : 'No files are listed yet. Check the repository sources in the settings, then refresh.'
              }
              columns={[
                { header: 'File', kind: 'main', cell: (entry) => entry.filename },
                {
                  header: 'Modified',
                  kind: 'detail',
                  wideOnly: true,
                  cell: (entry) => entry.mtime,
                },
                {
                  header: 'Size',
                  kind: 'number',
                  cell: ({ size }) => size !== null && formatBytes(size),
                },
                {
                  header: 'Actions',
                  kind: 'actions',
                  hidden: !hasServer,
                  cell: ({ filename }) =>
                    installed.has(filename.toLowerCase()) ? (
                      <Badge tone="success">Installed</Badge>
                    ) : (
                      isAdmin && status?.enabled && <ImportButton filename={filename} />
                    ),
                },
              ]}
            />
            <Pager paging={paging} total={total} />
          </>
        )}
      </Query>
    </Panel>
  );
}
