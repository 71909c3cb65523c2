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

// True after the server rejected the token, until the next sign-in.
export const sessionExpired = new Store(false);

// Null on the pages that need no sign-in.
export function useUser(): User | null {
  return useStore(session)?.user ?? null;
}

export function useIsAdmin(): boolean {
  return useUser()?.role === 'admin';
}
