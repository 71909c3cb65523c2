import { Link } from 'wouter';

import { api } from '../api/client';
import { type Session, session, sessionExpired } from '../api/session';
import { useStore } from '../api/store';
import { TextField } from '../components/fields';
import { Form } from '../components/form';
import { CenteredPage } from '../components/page';
import { Notice } from '../components/states';

export async function signIn(credentials: { username: string; password: string }) {
  session.set(await api.post<Session>('/auth/login', credentials));
  sessionExpired.set(false);
}

export function SignInPage() {
  const isExpired = useStore(sessionExpired);
  return (
    <CenteredPage title="Sign in to Quorvane">
      {isExpired && <Notice tone="warning">Your sign-in has expired. Sign in again.</Notice>}
      <Form
        values={{ username: '', password: '' }}
        onSubmit={signIn}
        submitLabel="Sign in"
        transient
      >
        <TextField name="username" label="User name" autoComplete="username" required autoFocus />
        <TextField
          name="password"
          label="Password"
          type="password"
          autoComplete="current-password"
          required
        />
      </Form>
      <Link to="/report-bug">Report a bug</Link>
    </CenteredPage>
  );
}
