import { useMemo, useState } from 'preact/hooks';

import { Api } from './api';
import { LivePage } from './live/live_page';
import { type Session, storeSession, storedSession } from './session';
import { SignInPage } from './sign_in_page';

export function App() {
  const [session, setSession] = useState(storedSession);
  const [notice, setNotice] = useState('');

  const change = (next: Session | null, why = '') => {
    storeSession(next);
    setSession(next);
    setNotice(why);
  };
  const api = useMemo(
    () =>
      session && new Api(session, () => change(null, 'Your sign-in has expired. Sign in again.')),
    [session],
  );

  if (!api) return <SignInPage notice={notice} onSignIn={change} />;
  return <LivePage api={api} onSignOut={() => change(null)} />;
}
