import { TextField } from '../../components/fields';

export const passwordRule = { type: 'password', minLength: 6, hint: 'At least 6 characters.' };

// The form fields `password` and `repeated`.
export function NewPasswordFields() {
  return (
    <>
      <TextField name="password" label="New password" required {...passwordRule} />
      <TextField name="repeated" label="Repeat the new password" type="password" required />
    </>
  );
}

export function checkedPassword({
  password,
  repeated,
}: {
  password: string;
  repeated: string;
}): string {
  if (password !== repeated) throw new Error('The two passwords differ.');
  return password;
}
