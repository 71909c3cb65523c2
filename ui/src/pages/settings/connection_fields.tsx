import { FieldGroup, NumberField, TextField } from '../../components/fields';

export const portRange = { min: 1, max: 65_535 };

interface Props {
  addressName: string;
  requiresDelay?: boolean;
}

// How a bot reaches its game server, in its own configuration or in the one that a master holds.
export function ConnectionFields({ addressName, requiresDelay }: Props) {
  return (
    <FieldGroup>
      <TextField name={addressName} label="Address" required />
      <NumberField name="port" label="Port" required {...portRange} />
      <TextField
        name="rcon_password"
        label="RCON password"
        type="password"
        required
        hint="The one in server.cfg: changing it only here cuts the bot off."
      />
      <TextField name="rcon_ip" label="RCON address" hint="Only if it differs from the address." />
      <NumberField
        name="rcon_port"
        label="RCON port"
        hint="Only if it differs from the port."
        {...portRange}
      />
      <NumberField
        name="delay"
        label="Log interval (seconds)"
        hint="Time between two reads of the game log."
        required={requiresDelay}
        min={0.01}
        step="any"
      />
    </FieldGroup>
  );
}
