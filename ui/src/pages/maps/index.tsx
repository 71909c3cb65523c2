import { useHasGameServer, useServerSource } from '../../api/server_source';
import { useIsAdmin } from '../../api/session';
import { Page } from '../../components/page';
import { Tabs } from '../../components/tabs';
import { InstalledMaps } from './installed_maps';
import { MapConfigs } from './map_configs';
import { MapCycle } from './map_cycle';
import { MapDefaults } from './map_defaults';
import { Repository } from './repository';

export default function MapsPage() {
  const isAdmin = useIsAdmin();
  const hasServer = useHasGameServer();
  const isManaged = useServerSource().serverId !== null;
  return (
    <Page title="Maps">
      <Tabs
        label="Maps"
        tabs={[
          {
            path: '/installed',
            label: 'Installed',
            content: <InstalledMaps />,
            hidden: !hasServer,
          },
          { path: '/cycle', label: 'Cycle', content: <MapCycle />, hidden: !hasServer },
          { path: '/repository', label: 'Repository', content: <Repository /> },
          { path: '/settings', label: 'Settings', content: <MapConfigs />, hidden: !hasServer },
          {
            path: '/defaults',
            label: 'Defaults',
            content: <MapDefaults />,
            hidden: isManaged || !isAdmin,
          },
        ]}
      />
    </Page>
  );
}
