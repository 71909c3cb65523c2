import { useQuery } from '@tanstack/react-query';
import { useEffect, useState } from 'react';

import { api, botData } from '../../api/client';
import { hasGameServer } from '../../api/fleet';
import { refreshQueries, useApiQuery } from '../../api/queries';
import { Button } from '../../components/button';
import { TextField } from '../../components/fields';
import { Form, FormDialog } from '../../components/form';
import { Panel } from '../../components/page';
import { Progress } from '../../components/progress';
import { Notice, Query } from '../../components/states';
import {
  GameFields,
  type PortCheck,
  defaultGameSettings,
  installing,
  randomPassword,
} from './game_fields';
import type { ServerProps } from './server_state';
import { type InstallState, Service } from './service';

interface Suggestion {
  state?: InstallState;
  suggested_install_path: string;
  suggested_port: number;
  suggested_server_name: string;
  scaffolding_present: boolean;
}

type InstallStatus =
  | { response_type: 'InstallProgress'; data: { stage: string; percent: number; error?: string } }
  | { response_type: 'InstallComplete'; data: { install_path: string; port?: number } };

const stageLabels: Record<string, string> = {
  starting: 'Preparing the installation',
  downloading: 'Downloading the game',
  configuring: 'Writing the configuration',
  'registering-service': 'Registering the service',
};

function isRunning(status?: InstallStatus): boolean {
  return status?.response_type === 'InstallProgress' && status.data.stage in stageLabels;
}

// The game server on the bot's host: its service if it has been installed, otherwise the wizard.
export function Installation({ server }: ServerProps) {
  const base = `/servers/${server.id}`;
  const [isReinstalling, setIsReinstalling] = useState(false);
  const suggestion = useApiQuery([base, 'suggest'], () =>
    botData<Suggestion>(api.get(`${base}/wizard/suggest`)),
  );

  return (
    <>
      <InstallProgress base={base} />
      <Query query={suggestion}>
        {(suggested) => (
          <>
            {suggested.state?.configured && (
              <Service
                base={base}
                state={suggested.state}
                onReinstall={isReinstalling ? undefined : () => setIsReinstalling(true)}
              />
            )}
            {(!suggested.state?.configured || isReinstalling) && (
              <Wizard server={server} suggested={suggested} />
            )}
          </>
        )}
      </Query>
    </>
  );
}

function InstallProgress({ base }: { base: string }) {
  const { data: status, error } = useQuery({
    queryKey: [base, 'install-status'],
    queryFn: () => installing(api.get<InstallStatus>(`${base}/install-status`)),
    refetchInterval: ({ state }) => (isRunning(state.data) ? 1_000 : state.error !== null && 3_000),
    // The master saves the new configuration only when it sees the finished installation.
    refetchIntervalInBackground: true,
  });

  // The bot then restarts and forgets the result, so it is kept here.
  const [finished, setFinished] = useState<{ install_path: string; port?: number }>();
  useEffect(() => {
    if (status?.response_type === 'InstallComplete') {
      setFinished(status.data);
      refreshQueries();
    } else if (isRunning(status)) {
      setFinished(undefined);
    }
  }, [status]);

  // Shows the new game server also if the answer with the result was lost.
  const running = isRunning(status);
  useEffect(() => (running ? refreshQueries : undefined), [running]);

  const progress = status?.response_type === 'InstallProgress' ? status.data : undefined;
  if (!finished && !progress?.error && !isRunning(status)) return null;
  return (
    <Panel title="Installation" className="narrow">
      {progress?.error && <Notice tone="danger">The installation failed: {progress.error}</Notice>}
      {progress && isRunning(status) && (
        <>
          <Progress label={stageLabels[progress.stage]} percent={progress.percent} />
          <small className="quiet">
            {error?.message ??
              'If you leave, open this page again afterwards: that connects the bot to the new game server.'}
          </small>
        </>
      )}
      {finished && !progress?.error && (
        <Notice tone="success">
          The game is installed in <code>{finished.install_path}</code>.{' '}
          {finished.port &&
            `The bot now uses port ${finished.port}. Start or restart the game server next.`}
        </Notice>
      )}
    </Panel>
  );
}

function Wizard({ server, suggested }: ServerProps & { suggested: Suggestion }) {
  const base = `/servers/${server.id}`;
  const [isDownloading, setIsDownloading] = useState(false);
  const [values] = useState(() => ({
    ...defaultGameSettings,
    install_path: suggested.state?.install_path ?? suggested.suggested_install_path,
    hostname: suggested.suggested_server_name,
    port: suggested.state?.port ?? suggested.suggested_port,
    rcon_password: randomPassword(),
    register_systemd: suggested.scaffolding_present,
    force_download: suggested.state?.configured ?? false,
  }));

  const checkPort = async (port: number): Promise<PortCheck> => {
    const { results } = await botData<{ results: { available: boolean; detail: string }[] }>(
      api.post(`${base}/wizard/probe-ports`, { ports: [port] }),
    );
    const [{ available, detail }] = results;
    const message = available ? `Port ${port} is free.` : `Port ${port} is in use: ${detail}`;
    return { port, isFree: available, message };
  };
  const install = (path: string, body: object) =>
    installing(api.post(`${base}/${path}`, body)).catch((error) => {
      refreshQueries(); // the installation may have started
      throw error;
    });
  const folderField = <TextField name="install_path" label="Installation folder" required />;

  return (
    <Panel
      title="Install a game server"
      description="The bot downloads the game to its host and writes a server.cfg."
      className="narrow"
    >
      {hasGameServer(server) && (
        <Notice tone="warning">
          The bot leaves its current game server for the new one. A server.cfg in the installation
          folder is renamed to server.cfg.old.
        </Notice>
      )}
      <Form
        values={values}
        onSubmit={(params) => install('wizard/install', params)}
        submitLabel="Install"
        onDone={() => scrollTo(0, 0)}
        actions={<Button onClick={() => setIsDownloading(true)}>Download the game only</Button>}
      >
        <GameFields checkPort={checkPort}>{folderField}</GameFields>
        {!suggested.scaffolding_present && (
          <small className="quiet">
            For a service, first run <code>sudo bash install-qv.sh --add-urt</code> on the host.
          </small>
        )}
      </Form>
      {isDownloading && (
        <FormDialog
          title="Download the game only"
          values={{ install_path: values.install_path }}
          onSubmit={(body) => install('install-server', body)}
          submitLabel="Download"
          onDone={() => scrollTo(0, 0)}
          onClose={() => setIsDownloading(false)}
        >
          <p>You then configure and start the game server yourself.</p>
          {folderField}
        </FormDialog>
      )}
    </Panel>
  );
}
