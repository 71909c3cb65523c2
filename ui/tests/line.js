import { once } from 'node:events';
import { connect, createServer } from 'node:net';

// The way from the browser to the bot, which can be cut like that of a phone in a tunnel.
export class Line {
  url;
  #sockets = new Set();
  #server;

  constructor(bot) {
    this.#server = createServer((browser) => {
      const server = connect(bot.port, bot.hostname);
      browser.pipe(server).pipe(browser);
      this.#tie(browser, server);
      this.#tie(server, browser);
    });
  }

  #tie(socket, other) {
    this.#sockets.add(socket);
    socket.on('error', () => {});
    socket.on('close', () => {
      this.#sockets.delete(socket);
      other.destroy();
    });
  }

  // At the same address as before.
  async open() {
    this.#server.listen(this.url?.port ?? 0, '127.0.0.1');
    await once(this.#server, 'listening');
    this.url = new URL(`http://127.0.0.1:${this.#server.address().port}/`);
  }

  cut() {
    this.#server.close();
    for (const socket of this.#sockets) socket.destroy();
  }
}
