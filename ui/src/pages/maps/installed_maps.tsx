import { useState } from 'react';

import { useServerSource } from '../../api/server_source';
import { useIsAdmin } from '../../api/session';
import { ActionButton, Button } from '../../components/button';
import { Time, formatCount } from '../../components/format';
import { Panel } from '../../components/page';
import { SearchBox, matchesSearch, useSearchText } from '../../components/paging';
import { Badge, Notice, Query } from '../../components/states';
import { Table } from '../../components/table';
import { ChangeMapDialog, useInstalledMaps } from './change_map';

export function InstalledMaps() {
  const source = useServerSource();
  const isAdmin = useIsAdmin();
  const search = useSearchText();
  // The current map changes, and a master scans a bot by itself shortly after it connects.
  const installed = useInstalledMaps({ refetchInterval: 5_000 });
  const [mapToPlay, setMapToPlay] = useState<string | null>(null);
  const scan = installed.data;

  return (
    <Panel
      title="Installed maps"
      description={
        scan && (
          <>
            {formatCount(scan.maps.length, 'map')} · last scan:{' '}
            <Time value={scan.last_scan_at} relative />
          </>
        )
      }
      actions={
        <>
          <SearchBox label="Filter maps" />
          <ActionButton
            action={() => source.rescanMaps()}
            success={({ map_count }) => `Found ${formatCount(map_count, 'map')}.`}
          >
            Rescan
          </ActionButton>
        </>
      }
    >
      {scan?.last_scan_error && (
        <Notice tone="warning">The last scan failed: {scan.last_scan_error}</Notice>
      )}
      <Query query={installed}>
        {({ maps, current_map }) => (
          <Table
            label="Installed maps"
            rows={maps.filter((map) => matchesSearch(search, map.map_name))}
            rowKey={(map) => map.map_name}
            empty={
              search ? 'No map matches.' : 'Choose Rescan to ask the game server for its maps.'
            }
            columns={[
              {
                header: 'Map',
                kind: 'main',
                cell: ({ map_name, pending_restart }) => (
                  <>
                    {map_name} {map_name === current_map && <Badge tone="success">Playing</Badge>}
                    {pending_restart && <Badge tone="warning">Needs a game server restart</Badge>}
                  </>
                ),
              },
              {
                header: 'Actions',
                kind: 'actions',
                hidden: !isAdmin,
                cell: ({ map_name }) => (
                  <Button
                    small
                    aria-label={`Play ${map_name}`}
                    onClick={() => setMapToPlay(map_name)}
                  >
                    Play
                  </Button>
                ),
              },
            ]}
          />
        )}
      </Query>
      {mapToPlay && <ChangeMapDialog map={mapToPlay} onClose={() => setMapToPlay(null)} />}
    </Panel>
  );
}
