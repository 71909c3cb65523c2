import { Link } from 'wouter';

import { ApiError } from '../../api/client';
import { Button } from '../../components/button';
import { Output } from '../../components/output';
import { Panel } from '../../components/page';
import { Progress } from '../../components/progress';
import { Notice } from '../../components/states';
import { type HubResult, forgetAction, useTrackedAction } from './hub_state';

const timeFormat = new Intl.DateTimeFormat(undefined, { timeStyle: 'medium', hourCycle: 'h23' });

// The message of a failed action can end in a JSON report of its steps. Only their errors are kept.
function withoutStepReport(message: string): string {
  const [, summary, report] = /^(.*?)(?: — see steps)?: (\{"all_ok".*)$/s.exec(message) ?? [];
  try {
    const steps = Object.values(JSON.parse(report ?? '')).flat() as HubResult[];
    const errors = steps.filter((step) => step.ok === false).map((step) => step.message.trim());
    return `${summary}: ${[...new Set(errors)].join('; ')}`;
  } catch {
    return message;
  }
}

// The steps and the result of the hub's latest long action.
export function ActionProgress({ hubId }: { hubId: number }) {
  const action = useTrackedAction(hubId);
  if (!action) return null;
  const { data, error } = action.log;
  const { events = [], result } = data ?? {};
  const serverId = result?.data?.server_id;
  const latest = events.at(-1);
  const steps = events.map(({ ts, message }) => `${timeFormat.format(new Date(ts))}  ${message}`);

  return (
    <Panel
      title={action.title}
      actions={
        <Button small onClick={() => forgetAction(hubId)}>
          Dismiss
        </Button>
      }
    >
      {result ? (
        <Notice tone={result.ok ? 'success' : 'danger'}>
          {withoutStepReport(result.message)}{' '}
          {serverId && <Link to={`~/servers/${serverId}`}>Open the server</Link>}
        </Notice>
      ) : error ? (
        <Notice tone="warning">
          {error instanceof ApiError && error.status === 404
            ? 'The master no longer has a record of this action. The list of bots shows its outcome.'
            : `${error.message} The action may still be running.`}
        </Notice>
      ) : (
        <Progress
          label={latest?.message ?? 'Waiting for the hub’s next heartbeat'}
          percent={latest?.percent}
        />
      )}
      {steps.length > 0 && <Output label="Steps" text={steps.join('\n')} />}
    </Panel>
  );
}
