import { useMutation } from '@tanstack/react-query';
import { Link, Route, Switch } from 'wouter';

import { queryClient } from '../../api/queries';
import { useServerQuery, useServerSource } from '../../api/server_source';
import { useIsAdmin } from '../../api/session';
import type { PluginEntry, PluginInfo } from '../../api/types';
import { BackLink, NotFound, Panel } from '../../components/page';
import { SearchBox, matchesSearch, useSearchText } from '../../components/paging';
import { Badge, Empty, Notice, Query } from '../../components/states';
import { toast } from '../../components/toast';
import { PluginForm } from './plugin_form';

type Plugin = PluginInfo & PluginEntry & { hasEntry: boolean };

function usePlugins() {
  return useServerQuery(['plugins'], async (source): Promise<Plugin[]> => {
    const { catalog, entries } = await source.plugins();
    return catalog.map((info) => {
      const entry = entries.find(({ name }) => name === info.name);
      return { enabled: true, ...entry, ...info, hasEntry: entry !== undefined };
    });
  });
}

export function Plugins() {
  const isAdmin = useIsAdmin();
  return (
    <>
      <LocalSettingsNotice />
      <Switch>
        <Route path="/" component={PluginList} />
        {isAdmin && <Route path="/:name">{({ name }) => <PluginSettings name={name} />}</Route>}
        <Route component={NotFound} />
      </Switch>
    </>
  );
}

// Until the master stores an entry, a managed bot's plugins run with the settings of its own file.
function LocalSettingsNotice() {
  const isManaged = useServerSource().serverId !== null;
  const plugins = usePlugins().data;
  if (!isManaged || !plugins || plugins.some((plugin) => plugin.hasEntry)) return null;
  return (
    <Notice>
      These are the defaults. If the bot’s own file has plugin settings, the master cannot read
      them, and the first change here may replace all of them.
    </Notice>
  );
}

function PluginList() {
  const search = useSearchText();
  const isManaged = useServerSource().serverId !== null;
  return (
    <Query query={usePlugins()}>
      {(plugins) => {
        const shown = plugins
          .filter(({ name, label, description }) => matchesSearch(search, name, label, description))
          .sort((a, b) => a.label.localeCompare(b.label));
        return (
          <>
            <div className="row spread">
              <SearchBox label="Search plugins" />
              <span className="quiet">
                {plugins.filter((plugin) => plugin.enabled).length} of {plugins.length} enabled
                {isManaged && ' · the bot restarts after each change'}
              </span>
            </div>
            {shown.length === 0 && <Empty>No plugin matches.</Empty>}
            <ul className="plugin-cards">
              {shown.map((plugin) => (
                <PluginCard key={plugin.name} plugin={plugin} />
              ))}
            </ul>
          </>
        );
      }}
    </Query>
  );
}

function PluginCard({ plugin }: { plugin: Plugin }) {
  const isAdmin = useIsAdmin();
  return (
    <li className="panel">
      <div className="row spread">
        <h2>{plugin.label}</h2>
        {isAdmin ? (
          <PluginSwitch plugin={plugin} />
        ) : (
          <Badge tone={plugin.enabled ? 'success' : 'neutral'}>
            {plugin.enabled ? 'On' : 'Off'}
          </Badge>
        )}
      </div>
      <p className="quiet">{plugin.description}</p>
      <div className="row spread">
        <code className="quiet">{plugin.name}</code>
        {isAdmin && plugin.schema.fields.length > 0 && (
          <Link to={`/${plugin.name}`} aria-label={`Settings of ${plugin.label}`}>
            Settings
          </Link>
        )}
      </div>
    </li>
  );
}

function PluginSwitch({ plugin }: { plugin: Plugin }) {
  const source = useServerSource();
  const save = useMutation({
    mutationFn: (enabled: boolean) => source.savePlugin(plugin.name, { enabled }),
    networkMode: 'always',
    onError: (error) => toast(error.message, 'danger'),
    onSettled: () =>
      queryClient.invalidateQueries({ queryKey: ['server', source.serverId, 'plugins'] }),
  });
  const isOn = save.isPending ? save.variables : plugin.enabled;
  return (
    <button
      type="button"
      className="switch"
      role="switch"
      aria-label={plugin.label}
      aria-checked={isOn}
      aria-busy={save.isPending}
      onClick={() => save.isPending || save.mutate(!isOn)}
    />
  );
}

function PluginSettings({ name }: { name: string }) {
  const source = useServerSource();
  const save = async (edited: object) => {
    const stored = (await source.plugins()).entries.find((entry) => entry.name === name);
    return source.savePlugin(name, { settings: { ...stored?.settings, ...edited } });
  };
  return (
    <>
      <BackLink to="/" label="All plugins" />
      <Query query={usePlugins()}>
        {(plugins) => {
          const plugin = plugins.find((each) => each.name === name);
          if (!plugin) return <Empty>There is no plugin named “{name}”.</Empty>;
          return (
            <Panel
              title={plugin.label}
              description={plugin.description}
              actions={<PluginSwitch plugin={plugin} />}
              className="narrow"
            >
              <PluginForm
                fields={plugin.schema.fields}
                settings={plugin.settings ?? {}}
                onSave={save}
              />
            </Panel>
          );
        }}
      </Query>
    </>
  );
}
