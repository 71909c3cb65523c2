import { Link } from 'wouter';

import { api } from '../api/client';
import { type Session, session } from '../api/session';
import { Dialog } from '../components/dialog';
import { TextField } from '../components/fields';
import { Form } from '../components/form';
import { CenteredPage } from '../components/page';
import { Notice } from '../components/states';
import { confirmDiscard } from '../components/unsaved_changes';

export async function signIn(credentials: { username: string; password: string }) {
  session.set(await api.post<Session>('/auth/login', credentials));
}

export function signOut() {
  if (confirmDiscard()) session.set(null);
}

function SignInForm({ username = '' }) {
  return (
    <Form values={{ username, password: '' }} onSubmit={signIn} submitLabel="Sign in" transient>
      <TextField name="username" label="User name" autoComplete="username" required autoFocus />
      <TextField
        name="password"
        label="Password"
        type="password"
        autoComplete="current-password"
        required
        data-focus
      />
    </Form>
  );
}

export function SignInPage() {
  return (
    <CenteredPage title="Sign in to Quorvane">
      <SignInForm />
      <Link to="/report-bug">Report a bug</Link>
    </CenteredPage>
  );
}

// Covers the page of a user whose sign-in has expired, so that their input is kept.
export function SignInDialog({ username }: { username: string }) {
  return (
    <Dialog title="Sign in to Quorvane" onClose={signOut}>
      <Notice tone="warning">Your sign-in has expired. Sign in again.</Notice>
      <SignInForm username={username} />
    </Dialog>
  );
}
