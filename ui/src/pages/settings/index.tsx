import { useIsMaster } from '../../api/queries';
import { Page } from '../../components/page';
import { Tabs } from '../../components/tabs';
import { ConfigSectionForm } from './config_section';
import { Database } from './database';
import { ServerCfgPage } from './server_cfg';
import { Version } from './version';

export default function SettingsPage() {
  const isMaster = useIsMaster();
  return (
    <Page title="Settings">
      <Tabs
        label="Settings"
        tabs={[
          {
            path: '/server',
            label: 'Game server',
            content: <ConfigSectionForm name="server" />,
            hidden: isMaster,
          },
          {
            path: '/server-cfg',
            label: 'server.cfg',
            content: <ServerCfgPage />,
            hidden: isMaster,
          },
          {
            path: '/general',
            label: 'General',
            content: (
              <>
                <ConfigSectionForm name="quorvane" />
                <Database />
              </>
            ),
          },
          { path: '/web', label: 'Web', content: <ConfigSectionForm name="web" /> },
          {
            path: '/map-repository',
            label: 'Map repository',
            content: <ConfigSectionForm name="map_repo" />,
          },
          {
            path: '/updates',
            label: 'Updates',
            content: (
              <>
                <Version />
                <ConfigSectionForm name="update" />
              </>
            ),
          },
        ]}
      />
    </Page>
  );
}
