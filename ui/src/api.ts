import type { Session } from './session';

// What the API refused or could not do, in words that can be shown. Status 0: it was not reached.
export class ApiError extends Error {
  constructor(
    readonly status: number,
    message: string,
  ) {
    super(message);
  }
}

async function send<T>(method: string, path: string, body?: unknown, token?: string): Promise<T> {
  const headers = new Headers();
  if (token) headers.set('Authorization', `Bearer ${token}`);
  if (body !== undefined) headers.set('Content-Type', 'application/json');

  let response: Response;
  let text: string;
  try {
    response = await fetch(`/api/v1${path}`, {
      method,
      headers,
      body: body === undefined ? undefined : JSON.stringify(body),
      signal: AbortSignal.timeout(15_000),
    });
    text = await response.text();
  } catch {
    throw new ApiError(0, 'Quorvane does not answer. Is it running?');
  }
  if (!response.ok) throw new ApiError(response.status, refusal(text, response.status));
  return JSON.parse(text);
}

// Refusals are {"error": text}, or a bare text when the request could not be read.
function refusal(text: string, status: number): string {
  try {
    return JSON.parse(text).error ?? text;
  } catch {
    return text || `Quorvane answered with status ${status}.`;
  }
}

export function signIn(username: string, password: string): Promise<Session> {
  return send('POST', '/auth/login', { username, password });
}

// The API as one signed-in user sees it. Every call throws ApiError.
export class Api {
  constructor(
    readonly session: Session,
    private readonly expired: () => void,
  ) {}

  get<T>(path: string) {
    return this.call<T>('GET', path);
  }
  post<T>(path: string, body: unknown) {
    return this.call<T>('POST', path, body);
  }

  private async call<T>(method: string, path: string, body?: unknown): Promise<T> {
    try {
      return await send<T>(method, path, body, this.session.token);
    } catch (error) {
      if (error instanceof ApiError && error.status === 401) this.expired();
      throw error;
    }
  }
}
