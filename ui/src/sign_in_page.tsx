import { useEffect, useRef, useState } from 'preact/hooks';

import { signIn } from './api';
import type { Session } from './session';
import './sign_in_page.css';

interface Props {
  notice: string; // why the user is asked again
  onSignIn: (session: Session) => void;
}

export function SignInPage({ notice, onSignIn }: Props) {
  const [error, setError] = useState('');
  const [busy, setBusy] = useState(false);
  const username = useRef<HTMLInputElement>(null);
  const password = useRef<HTMLInputElement>(null);

  useEffect(() => {
    document.title = 'Sign in – Quorvane';
    username.current?.focus();
  }, []);

  const submit = async (event: Event) => {
    event.preventDefault();
    if (busy) return;
    setBusy(true);
    setError('');
    try {
      onSignIn(await signIn(username.current!.value, password.current!.value));
    } catch (fault) {
      setError((fault as Error).message);
      setBusy(false);
      password.current?.select();
    }
  };

  return (
    <main class="sign-in">
      <form class="panel" onSubmit={submit}>
        <h1>
          <img src="/icon.svg" alt="" width="32" height="32" />
          Quorvane
        </h1>
        {notice && <p role="status">{notice}</p>}
        <label>
          User name
          <input
            ref={username}
            name="username"
            autocomplete="username"
            autocapitalize="none"
            spellcheck={false}
            required
          />
        </label>
        <label>
          Password
          <input
            ref={password}
            name="password"
            type="password"
            autocomplete="current-password"
            required
          />
        </label>
        <p class="error" role="alert">
          {error}
        </p>
        <button class="primary" aria-disabled={busy}>
          {busy ? 'Signing in…' : 'Sign in'}
        </button>
      </form>
    </main>
  );
}
