import { api } from '../api/client';
import { dismissedReason, useNextOrigin, useRestartReason } from '../api/config';
import { useStore } from '../api/store';
import type { SetupStatus } from '../api/types';
import { IconButton } from '../components/button';
import { ConfirmButton } from '../components/confirm';
import { Notice } from '../components/states';

const restartTimeout = 90_000;
const pollInterval = 300;

const getStartTime = async () =>
  (await api.get<SetupStatus>('/setup/status', {}, 5_000)).started_at;

async function restart() {
  const previousStart = await getStartTime();
  await api.post('/server/restart');
  for (const deadline = Date.now() + restartTimeout; Date.now() < deadline;) {
    await new Promise((resolve) => setTimeout(resolve, pollInterval));
    const start = await getStartTime().catch(() => previousStart);
    if (start !== previousStart) return location.reload(); // an update also replaces the interface
  }
  throw new Error(
    'Quorvane has not restarted at this address. If you changed its port, open the new address; otherwise check its log.',
  );
}

export function RestartButton({ label, small }: { label: string; small?: boolean }) {
  const origin = useNextOrigin();
  return (
    <ConfirmButton
      label={label}
      button={{ small }}
      title="Restart Quorvane?"
      confirmLabel="Restart"
      progress="Restarting…"
      onConfirm={restart}
    >
      Quorvane stops for a few seconds; game servers keep running. You may have to sign in again.
      {origin !== location.origin && (
        <p>
          Afterwards, open <a href={origin}>{origin}</a>.
        </p>
      )}
    </ConfirmButton>
  );
}

// Shown on every page while saved changes are waiting for a restart.
export function RestartNotice() {
  const reason = useRestartReason();
  const dismissed = useStore(dismissedReason);
  if (!reason || reason === dismissed) return null;
  return (
    <Notice
      tone="warning"
      action={
        <>
          <RestartButton small label="Restart now" />
          <IconButton
            small
            icon="close"
            label="Dismiss"
            onClick={() => dismissedReason.set(reason)}
          />
        </>
      }
    >
      {reason}
    </Notice>
  );
}
