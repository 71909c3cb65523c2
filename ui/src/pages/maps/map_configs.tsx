import { Link, Route, Switch, useLocation } from 'wouter';

import { type ServerSource, useServerQuery, useServerSource } from '../../api/server_source';
import { useIsAdmin } from '../../api/session';
import type { MapConfig } from '../../api/types';
import { ConfirmButton } from '../../components/confirm';
import { TextField } from '../../components/fields';
import { Form } from '../../components/form';
import { BackLink, NotFound, Panel } from '../../components/page';
import { SearchBox } from '../../components/paging';
import { Badge, Empty, Query } from '../../components/states';
import { mapNameRule, useMapNames } from './change_map';
import {
  MapSettingsFields,
  MapSettingsTable,
  editableSettings,
  emptySettings,
} from './map_settings';

// The bot does not set a game type that nobody has chosen.
function withChosenGameType(config: MapConfig): MapConfig {
  return config.source === 'auto' ? { ...config, gametype: '', supported_gametypes: '' } : config;
}

async function loadMapConfigs(source: ServerSource): Promise<MapConfig[]> {
  return (await source.mapConfigs()).map(withChosenGameType);
}

function useMapConfigs() {
  // Keyed by role: a list without the console commands must not reach an administrator's form.
  return useServerQuery(['map-configs', useIsAdmin()], loadMapConfigs);
}

export function MapConfigs() {
  const isAdmin = useIsAdmin();
  return (
    <Switch>
      <Route path="/" component={ConfigList} />
      {isAdmin && <Route path="/new" component={NewConfig} />}
      {isAdmin && <Route path="/map/:name">{({ name }) => <StoredConfig name={name} />}</Route>}
      <Route component={NotFound} />
    </Switch>
  );
}

function ConfigList() {
  const isAdmin = useIsAdmin();
  const configs = useMapConfigs();
  return (
    <Panel
      title="Settings per map"
      description="The mapconfig plugin applies them when the map starts. Later maps keep them, except the game type, unless they have their own."
      actions={
        <>
          <SearchBox label="Filter maps" />
          {isAdmin && (
            <Link className="button primary" to="/new">
              Add map
            </Link>
          )}
        </>
      }
    >
      <Query query={configs}>
        {(rows) => (
          <MapSettingsTable
            rows={rows}
            isEditable={isAdmin}
            empty="No map has settings of its own. Add a map to change its game type or limits."
            badge={({ source }) => source === 'user' && <Badge tone="info">Edited</Badge>}
          />
        )}
      </Query>
    </Panel>
  );
}

function NewConfig() {
  const source = useServerSource();
  const names = useMapNames();
  const [, navigate] = useLocation();
  const { ensureMapConfig } = source;
  return (
    <>
      <BackLink to="/" label="All maps" />
      <Panel title="Settings for another map" className="narrow">
        {ensureMapConfig ? (
          // A managed bot creates the settings from the map's default; they are edited afterwards.
          <Form
            values={{ map: '' }}
            onSubmit={({ map }) => ensureMapConfig(map)}
            submitLabel="Continue"
            onDone={({ map_name }) => navigate(`/map/${map_name}`)}
            transient
          >
            <TextField name="map" label="Map" required suggestions={names} {...mapNameRule} />
          </Form>
        ) : (
          <Form
            values={{ ...emptySettings, id: 0, source: 'user' }}
            onSubmit={(config) => source.saveMapConfig(config)}
            success="The settings were saved."
            onDone={() => navigate('/')}
          >
            <MapSettingsFields newName={names} />
          </Form>
        )}
      </Panel>
    </>
  );
}

function StoredConfig({ name }: { name: string }) {
  const configs = useMapConfigs();
  return (
    <>
      <BackLink to="/" label="All maps" />
      <Query query={configs}>
        {(rows) => {
          const config = rows.find((row) => row.map_name === name);
          if (config) return <ConfigEditor config={config} />;
          return <Empty>{configs.isFetching ? 'Loading…' : `${name} has no settings.`}</Empty>;
        }}
      </Query>
    </>
  );
}

function ConfigEditor({ config }: { config: MapConfig }) {
  const source = useServerSource();
  const [, navigate] = useLocation();
  const { applyMapConfig, resetMapConfig } = source;
  const name = config.map_name;
  const save = async (edited: Partial<MapConfig>) => {
    const stored = (await loadMapConfigs(source)).find(({ map_name }) => map_name === name);
    if (!stored) throw new Error(`${name} has no settings any more.`);
    return source.saveMapConfig({ ...editableSettings(stored), ...edited, source: 'user' });
  };
  return (
    <Panel
      title={name}
      className="narrow"
      actions={
        <>
          {applyMapConfig && (
            <ConfirmButton
              label="Apply now"
              title="Apply the settings now?"
              confirmLabel="Apply"
              onConfirm={() => applyMapConfig(name)}
              success="The settings were sent to the game server."
            >
              The saved settings of {name} are sent to the game server and affect the running match.
              A new game type takes effect only when a map is next loaded or restarted.
            </ConfirmButton>
          )}
          {resetMapConfig && (
            <ConfirmButton
              danger
              label="Reset"
              title={`Reset ${name}?`}
              confirmLabel="Reset"
              onConfirm={() => resetMapConfig(name)}
              success="The settings were reset."
            >
              All settings of {name} are cleared, also those of a propagated default.
            </ConfirmButton>
          )}
          <ConfirmButton
            danger
            label="Delete"
            title={`Delete the settings of ${name}?`}
            confirmLabel="Delete"
            onConfirm={() => source.deleteMapConfig(config.id)}
            onDone={() => navigate('/')}
            success="The settings were deleted."
          >
            The game type, limits and commands stored for {name} are lost. The map itself stays
            installed.
          </ConfirmButton>
        </>
      }
    >
      <Form
        values={editableSettings(config)}
        onSave={save}
        success="The settings were saved. They apply when the map starts."
      >
        <MapSettingsFields />
      </Form>
    </Panel>
  );
}
