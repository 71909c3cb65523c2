import { useEffect, useId, useRef, useState } from 'react';
import { useFieldArray } from 'react-hook-form';

import { useServerQuery, useServerSource } from '../../api/server_source';
import { useIsAdmin } from '../../api/session';
import type { MissingMap } from '../../api/types';
import { Button, IconButton } from '../../components/button';
import { Form } from '../../components/form';
import { formatBytes } from '../../components/format';
import { Panel } from '../../components/page';
import { Badge, Empty, Notice, Query } from '../../components/states';
import { mapNameRule, useMapNames } from './change_map';
import { ImportButton } from './import_button';
import './map_cycle.css';

interface CycleValues {
  maps: { name: string }[];
}

export function MapCycle() {
  const source = useServerSource();
  const isAdmin = useIsAdmin();
  const cycle = useServerQuery(['map-cycle'], (source) => source.mapCycle());
  return (
    <Panel title="Map cycle" description={cycle.data?.file} className="narrow">
      <Query query={cycle}>
        {({ maps, raw }) =>
          isAdmin ? (
            <Form<CycleValues, unknown>
              values={{ maps: maps.map((name) => ({ name })) }}
              onSubmit={(values) => source.saveMapCycle(values.maps.map((map) => map.name))}
              success="The map cycle was saved."
            >
              {/#|\/\//.test(raw ?? '') && (
                <Notice tone="warning">The file has comments. Saving removes them.</Notice>
              )}
              <CycleEditor />
              {raw === undefined && (
                <small className="quiet">Saving removes comments from the file.</small>
              )}
            </Form>
          ) : (
            <CycleList maps={maps} />
          )
        }
      </Query>
    </Panel>
  );
}

function CycleList({ maps }: { maps: string[] }) {
  if (maps.length === 0) return <Empty>The map cycle is empty.</Empty>;
  return (
    <ol className="map-cycle">
      {maps.map((map, index) => (
        <li key={index}>
          <div>{map}</div>
        </li>
      ))}
    </ol>
  );
}

function CycleEditor() {
  const { fields, append, remove, move } = useFieldArray<CycleValues>({ name: 'maps' });
  // Sorted, so that reordering does not ask the game server again.
  const names = [...new Set(fields.map((map) => map.name))].sort();
  const missing = useServerQuery(['missing-maps', names], (source) => source.missingMaps(names), {
    enabled: names.length > 0,
    keepPrevious: true,
  });

  return (
    <>
      {missing.error && (
        <Notice tone="warning">Could not check for missing maps: {missing.error.message}</Notice>
      )}
      {fields.length === 0 && <Empty>The map cycle is empty. Add the first map below.</Empty>}
      <ol className="map-cycle" aria-label="Maps in the cycle">
        {fields.map(({ id, name }, index) => (
          <li key={id}>
            <div className="row">
              {name}
              <MissingMapInfo missing={missing.data?.find((entry) => entry.map === name)} />
            </div>
            <IconButton
              small
              icon="up"
              label={`Move ${name} up`}
              disabled={index === 0}
              onClick={() => move(index, index - 1)}
            />
            <IconButton
              small
              icon="down"
              label={`Move ${name} down`}
              disabled={index === fields.length - 1}
              onClick={() => move(index, index + 1)}
            />
            <IconButton small icon="trash" label={`Remove ${name}`} onClick={() => remove(index)} />
          </li>
        ))}
      </ol>
      <AddMap onAdd={(name) => append({ name })} />
    </>
  );
}

function MissingMapInfo({ missing }: { missing?: MissingMap }) {
  if (!missing) return null;
  return (
    <>
      <Badge tone="danger">Not installed</Badge>
      {missing.repo_filename ? (
        <ImportButton filename={missing.repo_filename} />
      ) : (
        <small className="quiet">not in the repository</small>
      )}
      {missing.repo_size !== null && (
        <small className="quiet">{formatBytes(missing.repo_size)}</small>
      )}
    </>
  );
}

function AddMap({ onAdd }: { onAdd: (name: string) => void }) {
  const [name, setName] = useState('');
  const installed = useMapNames();
  const listId = useId();
  const input = useRef<HTMLInputElement>(null);
  const isValid = new RegExp(`^${mapNameRule.pattern}$`).test(name);
  // While the input has text it blocks the form, which would otherwise be saved without that map.
  const problem = isValid ? 'Choose Add first, or clear this field.' : `${mapNameRule.title} only.`;
  useEffect(() => input.current?.setCustomValidity(name && problem), [name]);
  const add = () => {
    if (!isValid) return void input.current?.reportValidity();
    onAdd(name);
    setName('');
  };
  return (
    <div className="input-row">
      <input
        ref={input}
        aria-label="Map to add"
        placeholder="Map to add"
        autoCapitalize="off"
        list={listId}
        title={mapNameRule.title}
        value={name}
        onChange={(event) => setName(event.target.value.trim())}
        // Not on keydown, which WebKit also sends when Enter picks a suggestion.
        onKeyPress={(event) => {
          if (event.key !== 'Enter') return;
          event.preventDefault(); // Enter adds the map instead of saving the cycle
          add();
        }}
      />
      <datalist id={listId}>
        {installed.map((map) => (
          <option key={map} value={map} />
        ))}
      </datalist>
      <Button disabled={!name} onClick={add}>
        Add
      </Button>
    </div>
  );
}
