import type { Api } from './api';

// Something that happened in the game. The ids are slots; a name is null when nobody is in the slot
// any more.
export interface GameEvent {
  type: string;
  time: number; // UNIX seconds
  client_id: number | null;
  client_name: string | null;
  target_id: number | null;
  target_name: string | null;
  data: unknown;
}

// Blocked: the server answers, but something in between lets no websocket pass.
export type Connection = 'opening' | 'open' | 'lost' | 'blocked';

const firstPause = 1_000;
const longestPause = 30_000;
const patience = 10_000; // with an answer that does not come

// The live feed. It connects again by itself after longer and longer pauses, and at once when the
// device comes back to the network or the page into view.
export class Feed {
  private socket?: WebSocket;
  private timer = 0;
  private pause = firstPause;
  private closed = false;
  private checking = false;

  constructor(
    private readonly api: Api,
    private readonly onEvent: (event: GameEvent) => void,
    private readonly onConnection: (connection: Connection) => void,
  ) {
    addEventListener('online', this.retry);
    document.addEventListener('visibilitychange', this.retryWhenSeen);
    onConnection('opening');
    this.connect();
  }

  close() {
    this.closed = true;
    removeEventListener('online', this.retry);
    document.removeEventListener('visibilitychange', this.retryWhenSeen);
    clearTimeout(this.timer);
    this.socket?.close();
  }

  // Does not wait for the pause to end.
  retry = () => {
    if (this.socket || this.checking || this.closed) return;
    clearTimeout(this.timer);
    this.connect();
  };

  // For when something else finds that the server is out of reach: a phone that has changed its
  // network keeps a dead connection open for minutes.
  drop() {
    const dead = this.socket;
    if (!dead) return;
    this.lose();
    dead.close();
  }

  private retryWhenSeen = () => {
    if (document.visibilityState === 'visible') this.retry();
  };

  private async connect() {
    // A refused websocket does not tell why, but the API does: an expired sign-in ends the page.
    this.checking = true;
    try {
      await this.api.get('/auth/me');
    } catch {
      return this.lose();
    } finally {
      this.checking = false;
    }
    if (this.closed) return;

    const url = new URL('/ws', location.href);
    url.protocol = url.protocol.replace('http', 'ws');
    url.searchParams.set('token', this.api.session.token);
    const socket = new WebSocket(url);
    this.socket = socket;
    this.timer = setTimeout(() => socket.close(), patience);
    let failure: Connection = 'blocked';
    socket.onopen = () => {
      clearTimeout(this.timer);
      failure = 'lost';
      this.pause = firstPause;
      this.onConnection('open');
    };
    socket.onmessage = ({ data }) => this.onEvent(JSON.parse(data));
    socket.onclose = () => {
      if (this.socket === socket) this.lose(failure);
    };
  }

  private lose(failure: Connection = 'lost') {
    this.socket = undefined;
    if (this.closed) return;
    this.onConnection(failure);
    clearTimeout(this.timer);
    this.timer = setTimeout(this.retry, this.pause);
    this.pause = Math.min(this.pause * 2, longestPause);
  }
}
