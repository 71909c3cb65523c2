import { useHasGameServer, useServerSource } from '../../api/server_source';
import { useIsAdmin } from '../../api/session';
import { Page } from '../../components/page';
import { Tabs } from '../../components/tabs';
import { Commands } from './commands';
import { Plugins } from './plugin_list';
import './plugins.css';

export default function PluginsPage() {
  const isAdmin = useIsAdmin();
  const isManaged = useServerSource().serverId !== null;
  const showsPlugins = useHasGameServer() && (isAdmin || !isManaged);
  return (
    <Page title={showsPlugins ? 'Plugins' : 'Chat commands'}>
      <Tabs
        label="Plugins"
        tabs={[
          { path: '/list', label: 'Plugins', content: <Plugins />, hidden: !showsPlugins },
          { path: '/commands', label: 'Chat commands', content: <Commands /> },
        ]}
      />
    </Page>
  );
}
