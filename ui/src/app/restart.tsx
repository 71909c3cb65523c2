import { api } from '../api/client';
import { dismissedReason, restartReason, useIsRestartNeeded, useNextOrigin } from '../api/config';
import { useStore } from '../api/store';
import { IconButton } from '../components/button';
import { ConfirmButton } from '../components/confirm';
import { Notice } from '../components/states';

const restartTimeout = 90_000;
const pollInterval = 300;

// Polls until the process is reachable, or unreachable. Returns false after the time-out.
async function waitUntil(reachable: boolean, timeout: number): Promise<boolean> {
  for (const deadline = Date.now() + timeout; Date.now() < deadline;) {
    const responds = await api.get('/setup/status', {}, 5_000).then(
      () => true,
      () => false,
    );
    if (responds === reachable) return true;
    await new Promise((resolve) => setTimeout(resolve, pollInterval));
  }
  return false;
}

async function restart() {
  await api.post('/server/restart');
  // The old process keeps responding for a moment. A throttled tab may miss the gap altogether.
  await waitUntil(false, 20_000);
  if (!(await waitUntil(true, restartTimeout))) {
    throw new Error(
      'Quorvane has not come back at this address. If you changed its port, open the new address; otherwise check its log.',
    );
  }
  location.reload(); // an update also replaces the interface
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
  const settingsReason = useIsRestartNeeded() ? 'Saved settings need a restart.' : null;
  const reason = useStore(restartReason) ?? settingsReason;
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
