import { parseJson, stringifyJson } from './json';
import { rejectedToken, session } from './session';

// A failed API call, with a message that can be shown. Status 0 means that no response arrived.
export class ApiError extends Error {
  constructor(
    readonly status: number,
    message: string,
    readonly body?: unknown,
  ) {
    super(message);
  }
}

// Query parameters. Undefined and empty values are left out.
export type Params = Record<string, string | number | undefined>;

interface RequestOptions {
  params?: Params;
  timeout?: number; // milliseconds
}

// Longer than the slowest route of each kind: 60 s for reading, 600 s for downloads.
const readTimeout = 75_000;
const writeTimeout = 630_000;

const statusMessages: Record<number, string> = {
  404: 'Not found.',
  502: 'Quorvane cannot be reached through the proxy.',
  504: 'The request timed out. It may still be running.',
};

let clockOffset = 0;

// The current time in milliseconds by Quorvane's clock, from which the browser's may differ.
export function serverNow(): number {
  return Date.now() + clockOffset;
}

function queryString(params: Params = {}): string {
  const query = new URLSearchParams();
  for (const [key, value] of Object.entries(params)) {
    if (value !== undefined && value !== '') query.set(key, String(value));
  }
  const text = query.toString();
  return text && `?${text}`;
}

function parseBody(text: string): unknown {
  try {
    return parseJson(text);
  } catch {
    return text || undefined;
  }
}

// The reason for a failure, or null for a success. The API reports failures as plain text,
// {"error"}, {"ok": false, "message"} or a bot's Error response, the last three also with status 200.
function failureMessage(response: Response, body: unknown): string | null {
  const fallback = statusMessages[response.status] ?? `The request failed (${response.status}).`;
  if (typeof body === 'string') {
    // HTML comes from a proxy, or is the interface itself in place of an unknown route.
    if (!response.headers.get('Content-Type')?.includes('html')) return response.ok ? null : body;
    return response.ok ? 'This version of Quorvane does not support the request.' : fallback;
  }
  const fields = (body ?? {}) as Record<string, unknown>;
  if (fields.response_type === 'Error') return (fields.data as { message: string }).message;
  const isOnlyError = 'error' in fields && Object.keys(fields).length === 1;
  if (response.ok && fields.ok !== false && !isOnlyError) return null;
  return String(fields.error || fields.message || fallback);
}

async function request<T>(method: string, path: string, body: unknown, options: RequestOptions) {
  const token = path === '/auth/login' ? undefined : session.get()?.token;
  const headers = new Headers();
  if (token) headers.set('Authorization', `Bearer ${token}`);
  if (body !== undefined) headers.set('Content-Type', 'application/json');

  let response: Response;
  let result: unknown;
  try {
    response = await fetch(`/api/v1${path}${queryString(options.params)}`, {
      method,
      headers,
      body: body === undefined ? undefined : stringifyJson(body),
      signal: AbortSignal.timeout(options.timeout ?? writeTimeout),
    });
    const serverTime = Date.parse(response.headers.get('Date') ?? '');
    if (serverTime) clockOffset = serverTime - Date.now();
    result = parseBody(await response.text());
  } catch {
    throw new ApiError(0, 'Quorvane does not answer. Is it running?');
  }
  let failure = failureMessage(response, result);
  if (response.status === 401 && token) {
    await checkSession(path, token);
    if (rejectedToken.get() === token) failure = 'Your sign-in had expired.';
  }
  if (failure !== null) throw new ApiError(response.status, failure, result);
  return result as T;
}

// A 401 may also mean a wrong password in the request body, so only /auth/me tells.
async function checkSession(path: string, token: string) {
  if (path !== '/auth/me') {
    await api.get('/auth/me').catch(() => {});
  } else {
    rejectedToken.set(token);
  }
}

// Paths are relative to /api/v1. Every call rejects with ApiError; an empty body gives undefined.
export const api = {
  get: <T>(path: string, params?: Params, timeout = readTimeout) =>
    request<T>('GET', path, undefined, { params, timeout }),
  post: <T = unknown>(path: string, body?: unknown) => request<T>('POST', path, body, {}),
  put: <T = unknown>(path: string, body: unknown) => request<T>('PUT', path, body, {}),
  delete: <T = unknown>(path: string, params?: Params) =>
    request<T>('DELETE', path, undefined, { params }),
};

// The payload of a bot's response, {"response_type", "data"}.
export async function botData<T>(response: Promise<unknown>): Promise<T> {
  return ((await response) as { data: T }).data;
}

export function errorMessage(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}
