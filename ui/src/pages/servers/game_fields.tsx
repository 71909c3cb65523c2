import { type ReactNode, useState } from 'react';
import { useFormContext, useWatch } from 'react-hook-form';

import { ApiError } from '../../api/client';
import { ActionButton } from '../../components/button';
import {
  CheckboxField,
  FieldGroup,
  NumberField,
  SelectField,
  TextField,
} from '../../components/fields';
import { gameTypes } from '../../components/game_types';
import { Notice } from '../../components/states';

// What the installation of a game server asks for, through a bot or a hub.
export const defaultGameSettings = {
  install_path: '',
  hostname: '',
  public_ip: '',
  port: 27_960,
  rcon_password: '',
  admin_password: '',
  game_mode: '7',
  max_clients: 16,
  register_systemd: true,
  force_download: false,
};

export function randomPassword(): string {
  const bytes = crypto.getRandomValues(new Uint8Array(10));
  return Array.from(bytes, (byte) => byte.toString(16).padStart(2, '0')).join('');
}

// Rejects like the request, but explains that a time-out does not stop an installation.
export async function installing<T>(request: Promise<T>): Promise<T> {
  try {
    return await request;
  } catch (error) {
    if (!(error instanceof ApiError) || error.status !== 504) throw error;
    throw new Error(
      'The host did not answer in time. The installation may still be running: wait a few minutes before you start it again.',
    );
  }
}

export interface PortCheck {
  port: number; // the requested port, or a free one to use instead
  isFree: boolean;
  message: string;
}

interface GameFieldsProps {
  checkPort: (port: number) => Promise<PortCheck>;
  defaultName?: string; // makes the name optional
  children?: ReactNode; // further fields
}

const cfgText = { pattern: '[^"]*', title: 'No double quotes' };
const rconPasswordText = {
  pattern: '[!#$&-~]*',
  title: 'No blanks, double quotes, % or non-ASCII characters',
};

export function GameFields({ checkPort, defaultName, children }: GameFieldsProps) {
  const form = useFormContext();
  const port: number = useWatch({ name: 'port' });
  const [check, setCheck] = useState<PortCheck>();
  const runCheck = async () => {
    const result = await checkPort(port);
    if (form.getValues('port') !== port) return; // the user has changed it since
    form.setValue('port', result.port, { shouldDirty: true });
    setCheck(result);
  };

  return (
    <>
      <FieldGroup>
        <TextField
          name="hostname"
          label="Name in the server list"
          placeholder={defaultName}
          required={defaultName === undefined}
          {...cfgText}
        />
        <SelectField
          name="game_mode"
          label="Game type"
          options={Object.entries(gameTypes).map(([value, label]) => ({ value, label }))}
        />
        <NumberField name="max_clients" label="Player slots" required min={2} max={64} />
        <TextField name="rcon_password" label="RCON password" required {...rconPasswordText} />
        <TextField
          name="admin_password"
          label="Clan group ID"
          hint="Optional. Your group’s number on urbanterror.info, not a password."
          {...cfgText}
        />
        <TextField name="public_ip" label="Public address" hint="Detected if left empty." />
        <NumberField name="port" label="UDP port" required min={1} max={65_535} />
        <div className="beside-field">
          <ActionButton disabled={!port} action={runCheck}>
            Check port
          </ActionButton>
        </div>
      </FieldGroup>
      {check && check.port === port && (
        <Notice tone={check.isFree ? 'success' : 'warning'}>{check.message}</Notice>
      )}
      {children}
      <CheckboxField
        name="register_systemd"
        label="Run the game server as a service"
        hint="It then starts with the host and can be controlled from here."
      />
      <CheckboxField
        name="force_download"
        label="Download the game again and replace an earlier installation"
      />
    </>
  );
}
