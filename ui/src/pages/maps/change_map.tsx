import { useRef } from 'react';

import type { QueryOptions } from '../../api/queries';
import { useServerQuery, useServerSource } from '../../api/server_source';
import { ActionButton } from '../../components/button';
import { SelectField, TextField } from '../../components/fields';
import { FormDialog } from '../../components/form';

export const mapNameRule = { pattern: '[\\w\\-]+', title: 'Letters, digits, “_” and “-”' };

export function useInstalledMaps(options: QueryOptions) {
  return useServerQuery(['installed-maps'], (source) => source.installedMaps(), options);
}

export function useMapNames(enabled = true): string[] {
  return useInstalledMaps({ enabled }).data?.maps.map((map) => map.map_name) ?? [];
}

export function ChangeMapDialog({ map = '', onClose }: { map?: string; onClose: () => void }) {
  const source = useServerSource();
  const names = useMapNames();
  const questionedMap = useRef('');

  // The API announces any name to the players, and accepts any name as the next map. The game
  // server's list may be incomplete, so the user can insist.
  const checkInstalled = async (map: string) => {
    if (names.includes(map) || questionedMap.current === map) return;
    const missing = await source.missingMaps([map]).catch(() => []);
    if (missing.length === 0) return;
    questionedMap.current = map;
    throw new Error(`The game server does not list ${map}. Check the name, or submit it again.`);
  };

  const submit = async ({ map, when }: { map: string; when: string }) => {
    await checkInstalled(map);
    await (when === 'now' ? source.changeMap(map) : source.setNextMap(map));
    return when === 'now' ? `The change to ${map} was sent.` : `${map} was sent as the next map.`;
  };
  return (
    <FormDialog
      title="Change map"
      values={{ map, when: 'now' }}
      onSubmit={submit}
      submitLabel="Change map"
      success={(message) => message}
      onClose={onClose}
      transient
    >
      <TextField
        name="map"
        label="Map"
        required
        suggestions={names}
        hint={names.length === 0 && 'Scan the installed maps to get suggestions.'}
        addon={
          names.length === 0 && <ActionButton action={() => source.rescanMaps()}>Scan</ActionButton>
        }
        {...mapNameRule}
      />
      <SelectField
        name="when"
        label="When"
        options={[
          { value: 'now', label: 'Now, ending the current match' },
          { value: 'next', label: 'After the current match' },
        ]}
      />
    </FormDialog>
  );
}
