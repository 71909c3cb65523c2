import { api } from './client';
import { session } from './session';

// An event of the live feed. The ids are slots; a name is null when the slot is already empty.
export interface GameEvent {
  type: string;
  time: number; // UNIX seconds
  client_id: number | null;
  client_name: string | null;
  target_id: number | null;
  target_name: string | null;
  data: unknown;
}

// "blocked": the API responds but the websocket handshake fails, usually because of a proxy.
export type FeedState = 'connecting' | 'open' | 'disconnected' | 'blocked';

const initialBackoff = 1_000;
const maximumBackoff = 30_000;
const connectTimeout = 10_000;

// The websocket live feed. It reconnects with exponential backoff, and immediately when the device
// comes online, the tab becomes visible or the user signs in again.
export class Feed {
  private socket?: WebSocket;
  private timer = 0;
  private backoff = initialBackoff;
  private isClosed = false;
  private isCheckingSession = false;
  private readonly unsubscribe: () => void;

  constructor(
    private readonly onEvent: (event: GameEvent) => void,
    private readonly onState: (state: FeedState) => void,
  ) {
    addEventListener('online', this.reconnectNow);
    document.addEventListener('visibilitychange', this.reconnectIfVisible);
    this.unsubscribe = session.subscribe(this.reconnectNow);
    void this.connect();
  }

  close() {
    this.isClosed = true;
    removeEventListener('online', this.reconnectNow);
    document.removeEventListener('visibilitychange', this.reconnectIfVisible);
    this.unsubscribe();
    clearTimeout(this.timer);
    this.socket?.close();
  }

  // Skips the backoff. Does nothing while connected or connecting.
  reconnectNow = () => {
    if (this.socket || this.isCheckingSession || this.isClosed) return;
    clearTimeout(this.timer);
    void this.connect();
  };

  // Abandons the connection because the server was found unreachable. A phone that changed networks
  // would otherwise keep the dead socket open for minutes.
  drop() {
    const socket = this.socket;
    if (!socket) return;
    this.scheduleReconnect('disconnected');
    socket.close();
  }

  private reconnectIfVisible = () => {
    if (document.visibilityState === 'visible') this.reconnectNow();
  };

  private async connect() {
    // A failed handshake gives no reason, so an expired token is detected through the API first.
    this.isCheckingSession = true;
    try {
      await api.get('/auth/me', {}, connectTimeout);
    } catch {
      return this.scheduleReconnect('disconnected');
    } finally {
      this.isCheckingSession = false;
    }
    if (this.isClosed) return;

    const url = new URL('/ws', location.href);
    url.protocol = url.protocol.replace('http', 'ws');
    url.searchParams.set('token', session.get()?.token ?? '');
    const socket = new WebSocket(url);
    this.socket = socket;
    this.timer = setTimeout(() => socket.close(), connectTimeout);
    let stateAfterClose: FeedState = 'blocked';
    socket.onopen = () => {
      clearTimeout(this.timer);
      stateAfterClose = 'disconnected';
      this.backoff = initialBackoff;
      this.onState('open');
    };
    socket.onmessage = ({ data }) => this.onEvent(JSON.parse(data));
    socket.onclose = () => {
      if (this.socket === socket) this.scheduleReconnect(stateAfterClose);
    };
  }

  private scheduleReconnect(state: FeedState) {
    this.socket = undefined;
    if (this.isClosed) return;
    this.onState(state);
    clearTimeout(this.timer);
    this.timer = setTimeout(this.reconnectNow, this.backoff);
    this.backoff = Math.min(this.backoff * 2, maximumBackoff);
  }
}
