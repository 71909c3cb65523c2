import { once } from 'node:events';
import { connect, createServer } from 'node:net';

// A TCP proxy between the browser and the bot, for simulating network failures.
export class Proxy {
  url;
  blocksWebsockets = false;
  #sockets = new Set();
  #server;

  constructor(targetUrl) {
    const target = new URL(targetUrl);
    this.#server = createServer((browser) => {
      const server = connect(target.port, target.hostname);
      browser.on('data', (data) => {
        if (this.blocksWebsockets && data.includes('GET /ws')) browser.destroy();
        else server.write(data);
      });
      server.pipe(browser);
      this.#closeTogether(browser, server);
      this.#closeTogether(server, browser);
    });
  }

  // After close(), listens on the same port again.
  async open() {
    this.#server.listen(this.url ? new URL(this.url).port : 0, '127.0.0.1');
    await once(this.#server, 'listening');
    this.url = `http://127.0.0.1:${this.#server.address().port}`;
  }

  close() {
    this.#server.close();
    for (const socket of this.#sockets) socket.destroy();
  }

  #closeTogether(socket, other) {
    this.#sockets.add(socket);
    socket.on('error', () => {});
    socket.on('close', () => {
      this.#sockets.delete(socket);
      other.destroy();
    });
  }
}
