import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { fileURLToPath } from 'node:url';

const built = (name) => fileURLToPath(new URL(`../../build/release/${name}`, import.meta.url));

// A bot with its web interface on a simulated game server, on which the test plays.
export class Game {
  #output = '';
  #process;

  static async start() {
    const game = new Game();
    const [, url, user, password] = await game.printed(
      /Web interface: (\S+)\s+User: (\S+)\s+Password: (\S+)/,
    );
    return Object.assign(game, { url, user, password });
  }

  constructor() {
    const { QV_DEMO = built('demo'), QV_EXECUTABLE = built('quorvane') } = process.env;
    this.#process = spawn(QV_DEMO, [QV_EXECUTABLE, '--by-hand'], {
      stdio: ['pipe', 'pipe', 'inherit'],
    });
    this.#process.stdout.setEncoding('utf8').on('data', (text) => (this.#output += text));
  }

  // "join 3 red Rico", "say 3 hello", ...
  play(...actions) {
    for (const action of actions) this.#process.stdin.write(`${action}\n`);
  }

  // Waits until the game server has got the command.
  got(command) {
    return this.printed(new RegExp(`^ *bot +\\| ${command.replace(/\W/g, '\\$&')}$`, 'm'));
  }

  async printed(pattern) {
    const deadline = Date.now() + 30_000;
    while (Date.now() < deadline && this.#process.exitCode === null) {
      const match = this.#output.match(pattern);
      if (match) return match;
      await new Promise((resolve) => setTimeout(resolve, 50));
    }
    throw new Error(`${pattern} was not printed:\n${this.#output}`);
  }

  async stop() {
    this.#process.stdin.end();
    if (this.#process.exitCode === null) await once(this.#process, 'exit');
  }
}
