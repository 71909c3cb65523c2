import { api, botData } from '../../api/client';
import { useApiQuery } from '../../api/queries';
import { ActionButton, Button } from '../../components/button';
import { ConfirmButton } from '../../components/confirm';
import { Output } from '../../components/output';
import { Facts, Panel } from '../../components/page';
import { Badge, Notice, Query } from '../../components/states';

// What a bot knows about the game server that was installed for it.
export interface InstallState {
  configured: boolean;
  install_path?: string;
  service_name?: string;
  port?: number;
}

interface ServiceStatus {
  active: boolean;
  enabled: boolean;
  status_excerpt: string;
}

interface ServiceProps {
  base: string;
  state: InstallState;
  onReinstall?: () => void;
}

export function Service({ base, state, onReinstall }: ServiceProps) {
  return (
    <Panel
      title="Game server"
      className="narrow"
      actions={onReinstall && <Button onClick={onReinstall}>Reinstall</Button>}
    >
      <Facts
        items={{
          Folder: <code>{state.install_path}</code>,
          Port: state.port,
          Service: state.service_name && <code>{state.service_name}</code>,
        }}
      />
      {state.service_name ? (
        <ServiceControl base={base} />
      ) : (
        <Notice>
          This game server is not a service, so it is started and stopped on its host.
        </Notice>
      )}
    </Panel>
  );
}

function ServiceControl({ base }: { base: string }) {
  const run = (action: string) =>
    botData<ServiceStatus>(api.post(`${base}/wizard/service/${action}`));
  const status = useApiQuery([base, 'service'], () => run('status'), { refetchInterval: 15_000 });
  const disruptive = (label: string, success: string) => (
    <ConfirmButton
      danger
      label={label}
      title={`${label} the game server?`}
      confirmLabel={label}
      onConfirm={() => run(label.toLowerCase())}
      success={success}
    >
      All players are disconnected and the current match is lost.
    </ConfirmButton>
  );

  return (
    <Query query={status}>
      {({ active, enabled, status_excerpt }) => (
        <>
          <div className="row spread">
            <div className="row">
              <Badge tone={active ? 'success' : 'danger'}>{active ? 'Running' : 'Stopped'}</Badge>
              <Badge>{enabled ? 'Starts with the host' : 'Does not start with the host'}</Badge>
            </div>
            <div className="row">
              {active ? (
                <>
                  {disruptive('Restart', 'The game server was restarted.')}
                  {disruptive('Stop', 'The game server was stopped.')}
                </>
              ) : (
                <ActionButton
                  variant="primary"
                  action={() => run('start')}
                  success="The game server was started."
                >
                  Start
                </ActionButton>
              )}
              <ActionButton
                action={() => run(enabled ? 'disable' : 'enable')}
                success="The setting was saved."
              >
                {enabled ? 'Disable autostart' : 'Enable autostart'}
              </ActionButton>
            </div>
          </div>
          {status_excerpt && <Output label="Service status" text={status_excerpt} />}
        </>
      )}
    </Query>
  );
}
