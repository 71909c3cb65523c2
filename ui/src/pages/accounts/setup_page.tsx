import { useState } from 'react';
import { useFormContext, useWatch } from 'react-hook-form';

import { type ApiError, api, errorMessage } from '../../api/client';
import { queryClient, useApiQuery, useIsMaster } from '../../api/queries';
import type { ConfigCheck, DirectoryListing, SetupStatus } from '../../api/types';
import { signIn } from '../../app/sign_in_page';
import { ActionButton } from '../../components/button';
import { FieldGroup, NumberField, TextField } from '../../components/fields';
import { BrowseButton } from '../../components/file_browser';
import { Form } from '../../components/form';
import { CenteredPage } from '../../components/page';
import { toast } from '../../components/toast';
import { ConfigChecks } from '../settings/config_checks';
import { NewPasswordFields, checkedPassword } from './new_password';

interface Analysis {
  settings: { rcon_password: string; port: number | null; game_log: string | null };
  checks: ConfigCheck[];
}

const initialValues = {
  username: 'admin',
  password: '',
  repeated: '',
  bot_name: '',
  server_cfg_path: '',
  server_ip: '',
  server_port: null as number | null,
  rcon_password: '',
  game_log: '',
};

async function completeSetup(values: typeof initialValues) {
  const { username, password, repeated, ...optional } = values;
  const settings = Object.entries(optional).filter(([, value]) => value);
  const request = {
    admin_username: username,
    admin_password: checkedPassword({ password, repeated }),
    ...Object.fromEntries(settings),
  };
  try {
    await api.post('/setup/complete', request);
  } catch (failure) {
    // The account may exist: the answer was lost, or only the settings were not saved.
    const { needs_setup } = await api.get<SetupStatus>('/setup/status');
    if (needs_setup !== false) throw failure;
    // "Quorvane does not answer" would be wrong by now.
    if ((failure as ApiError).status !== 0) toast(errorMessage(failure), 'danger');
  }
  queryClient.setQueryData(['/setup/status'], (status: object) => ({
    ...status,
    needs_setup: false,
  }));
  await signIn({ username: username.trim(), password });
}

// Shown in place of the sign-in page while there is no account.
export default function SetupPage() {
  const isMaster = useIsMaster();
  return (
    <CenteredPage title="Set up Quorvane" wide>
      <Form values={initialValues} onSubmit={completeSetup} submitLabel="Finish set-up">
        <FieldGroup legend="Administrator account">
          <TextField name="username" label="User name" autoComplete="username" required />
          <NewPasswordFields />
        </FieldGroup>
        {!isMaster && <GameServerFields />}
      </Form>
    </CenteredPage>
  );
}

function GameServerFields() {
  const form = useFormContext();
  const path: string = useWatch({ name: 'server_cfg_path' });
  const [read, setRead] = useState<{ path: string; checks: ConfigCheck[] }>();
  const scan = useApiQuery(['/setup/scan-configs'], () =>
    api.post<{ files: { path: string }[] }>('/setup/scan-configs'),
  );

  const readFile = async () => {
    const { settings, checks } = await api.post<Analysis>('/setup/analyze-cfg', { path });
    // A port that another file has filled in belongs to another game server.
    if (settings.port || (read && read.path !== path)) form.setValue('server_port', settings.port);
    form.setValue('rcon_password', settings.rcon_password);
    form.setValue('game_log', settings.game_log ?? '');
    setRead({ path, checks });
  };

  return (
    <>
      <FieldGroup legend="Game server (empty fields keep the configured values)">
        <TextField
          name="server_cfg_path"
          label="server.cfg"
          hint="Read fills in the port, the RCON password and the game log from this file."
          suggestions={scan.data?.files.map((file) => file.path)}
          addon={
            <>
              <BrowseButton
                name="server_cfg_path"
                browse={(path) => api.post<DirectoryListing>('/setup/browse', { path })}
              />
              <ActionButton disabled={!path} action={readFile}>
                Read
              </ActionButton>
            </>
          }
        />
        <TextField name="server_ip" label="Address" />
        <NumberField name="server_port" label="Port" min={1} max={65_535} />
        <TextField name="rcon_password" label="RCON password" type="password" />
        <TextField name="bot_name" label="Bot name" />
      </FieldGroup>
      <TextField name="game_log" label="Game log" />
      {read && <ConfigChecks checks={read.checks} />}
    </>
  );
}
