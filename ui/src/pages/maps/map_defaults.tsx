import { useState } from 'react';
import { Link, Route, Switch, useLocation } from 'wouter';

import { api } from '../../api/client';
import { useGet, useIsMaster } from '../../api/queries';
import type { MapSettings } from '../../api/types';
import { Button } from '../../components/button';
import { ConfirmButton } from '../../components/confirm';
import { CheckboxField } from '../../components/fields';
import { Form, FormDialog } from '../../components/form';
import { BackLink, NotFound, Panel } from '../../components/page';
import { SearchBox } from '../../components/paging';
import { Query } from '../../components/states';
import { toast } from '../../components/toast';
import {
  MapSettingsFields,
  MapSettingsTable,
  editableSettings,
  emptySettings,
} from './map_settings';

interface Propagation {
  master_updated: boolean;
  clients_sent: number;
  clients_skipped: number;
  clients_failed: number;
}

function defaultPath(map: string): string {
  return `/map-config-defaults/${encodeURIComponent(map)}`;
}

function saveDefault(settings: MapSettings) {
  return api.put(defaultPath(settings.map_name), settings);
}

function useDefaults() {
  return useGet<{ defaults: MapSettings[] }>('/map-config-defaults');
}

export function MapDefaults() {
  return (
    <Switch>
      <Route path="/" component={DefaultList} />
      <Route path="/new" component={NewDefault} />
      <Route path="/map/:name">{({ name }) => <DefaultEditor name={name} />}</Route>
      <Route component={NotFound} />
    </Switch>
  );
}

function DefaultList() {
  return (
    <Panel
      title="Defaults per map"
      description="Propagate a default to use it. Until then, at most its game type applies."
      actions={
        <>
          <SearchBox label="Filter maps" />
          <Link className="button primary" to="/new">
            Add map
          </Link>
        </>
      }
    >
      <Query query={useDefaults()}>
        {({ defaults }) => (
          <MapSettingsTable
            rows={defaults}
            isEditable
            empty="There are no defaults. Add a map to create one."
          />
        )}
      </Query>
    </Panel>
  );
}

function NewDefault() {
  const [, navigate] = useLocation();
  const stored = useDefaults();
  // The API would replace an existing default without asking.
  const create = async (settings: MapSettings) => {
    const { data } = await stored.refetch({ throwOnError: true });
    if (data!.defaults.some((each) => each.map_name === settings.map_name)) {
      throw new Error(`${settings.map_name} already has a default. Edit it from the list.`);
    }
    await saveDefault(settings);
  };
  return (
    <>
      <BackLink to="/" label="All defaults" />
      <Panel title="Default for another map" className="narrow">
        <Form
          values={emptySettings}
          onSubmit={create}
          success="The default was saved."
          onDone={() => navigate('/')}
        >
          <MapSettingsFields newName={[]} />
        </Form>
      </Panel>
    </>
  );
}

function DefaultEditor({ name }: { name: string }) {
  const [, navigate] = useLocation();
  const [isPropagating, setIsPropagating] = useState(false);
  const [isDirty, setIsDirty] = useState(false);
  const stored = useGet<MapSettings>(defaultPath(name));
  const save = async (edited: Partial<MapSettings>) => {
    const settings = await api.get<MapSettings>(defaultPath(name));
    return saveDefault({ ...editableSettings(settings), ...edited });
  };
  return (
    <>
      <BackLink to="/" label="All defaults" />
      <Panel
        title={`Default for ${name}`}
        className="narrow"
        actions={
          <>
            <Button
              disabled={isDirty}
              title={isDirty ? 'Save your changes first' : undefined}
              onClick={() => setIsPropagating(true)}
            >
              Propagate
            </Button>
            <ConfirmButton
              danger
              label="Delete"
              title={`Delete the default for ${name}?`}
              confirmLabel="Delete"
              onConfirm={() => api.delete(defaultPath(name))}
              onDone={() => navigate('/')}
              success="The default was deleted."
            >
              The default is lost. Settings that servers already have for {name} are kept.
            </ConfirmButton>
          </>
        }
      >
        <Query query={stored}>
          {(settings) => (
            <Form
              values={editableSettings(settings)}
              onSave={save}
              onDirtyChange={setIsDirty}
              success="The default was saved. Propagate it to use it."
            >
              <MapSettingsFields />
            </Form>
          )}
        </Query>
      </Panel>
      {isPropagating && <PropagateDialog name={name} onClose={() => setIsPropagating(false)} />}
    </>
  );
}

function PropagateDialog({ name, onClose }: { name: string; onClose: () => void }) {
  const isMaster = useIsMaster();
  const report = ({
    master_updated,
    clients_sent,
    clients_skipped,
    clients_failed,
  }: Propagation) => {
    if (isMaster) {
      const message = `Servers updated: ${clients_sent - clients_failed}, skipped: ${clients_skipped}, failed: ${clients_failed}.`;
      toast(message, clients_failed > 0 ? 'danger' : 'success');
    } else {
      toast(
        master_updated
          ? `The settings of ${name} were replaced.`
          : `The edited settings of ${name} were kept.`,
      );
    }
  };
  return (
    <FormDialog
      title={`Propagate ${name}`}
      values={{ overwrite_user_edits: false }}
      onSubmit={(body) => api.post<Propagation>(`${defaultPath(name)}/propagate`, body)}
      submitLabel="Propagate"
      progress={isMaster ? 'Sending the default to every server…' : undefined}
      onDone={report}
      onClose={onClose}
      transient
    >
      <p>
        The default replaces the settings of {name} on {isMaster ? 'every server' : 'this server'}.
      </p>
      <CheckboxField
        name="overwrite_user_edits"
        label="Also replace edited settings"
        hint="Changes that administrators made for this map are lost."
      />
    </FormDialog>
  );
}
