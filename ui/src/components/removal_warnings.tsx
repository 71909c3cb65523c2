import { persistentStore, useStore } from '../api/store';
import { IconButton } from './button';
import { Notice } from './states';
import { toast } from './toast';

// The answer to the removal of a server or hub. It is empty when nothing may be left on the host.
export type RemovalResult = { warning: string } | undefined;

const warnings = persistentStore<string[]>('quorvane.removal-warnings', []);

export function reportRemoval(result: RemovalResult, success: string) {
  if (result) warnings.set([...new Set([...warnings.get(), result.warning])]);
  else toast(success);
}

// Shown on every page until they are dismissed, since the record that they concern is gone.
export function RemovalWarnings() {
  const list = useStore(warnings);
  return list.map((warning) => (
    <Notice
      key={warning}
      tone="warning"
      action={
        <IconButton
          small
          icon="close"
          label="Dismiss warning"
          onClick={() => warnings.set(list.filter((each) => each !== warning))}
        />
      }
    >
      {warning}
    </Notice>
  ));
}
