export interface User {
  id: number;
  username: string;
  role: string;
}

export interface Session {
  token: string;
  user: User;
}

const key = 'quorvane.session';

// The sign-in outlives the browser window, so that a phone does not ask for it at every look. A
// browser that keeps nothing works too, until the page is closed.
export function storedSession(): Session | null {
  try {
    return JSON.parse(localStorage.getItem(key) ?? 'null');
  } catch {
    return null;
  }
}

export function storeSession(session: Session | null) {
  try {
    if (session) localStorage.setItem(key, JSON.stringify(session));
    else localStorage.removeItem(key);
  } catch {
    // Storage is switched off or full.
  }
}
