import { Store, persistentStore, useStore } from './store';

export interface User {
  id: number;
  username: string;
  role: string;
}

export interface Session {
  token: string;
  user: User;
}

// Persistent, so that a phone does not ask for the password on every visit.
export const session = persistentStore<Session | null>('quorvane.session', null);

// The latest token that the server rejected. Its session is kept, so that the same user can go on.
export const rejectedToken = new Store('');

// Calls the listener when the user signs out or another one signs in.
export function onUserChange(listener: () => void) {
  let username = session.get()?.user.username;
  session.subscribe(() => {
    const previous = username;
    username = session.get()?.user.username;
    if (username !== previous) listener();
  });
}

// Null on the pages that need no sign-in.
export function useUser(): User | null {
  return useStore(session)?.user ?? null;
}

export function useIsAdmin(): boolean {
  return useUser()?.role === 'admin';
}
