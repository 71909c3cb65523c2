import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { dirname } from 'node:path';
import { fileURLToPath } from 'node:url';

import { eventually } from './wait.js';

export function releaseBuild(name) {
  return fileURLToPath(new URL(`../../../build/release/${name}`, import.meta.url));
}

// A simulated game server whose players the test controls. It has the properties `port`,
// `password`, `log` and `directory` (of the log and the other game files).
export class Game {
  #output = '';
  #process;

  static async start() {
    const game = new Game();
    const [, port, password, log] = await game.#printed(
      /Game server port: (\d+)\s+RCON password: (\S+)\s+Log: (.+)\n/,
    );
    return Object.assign(game, { port: Number(port), password, log, directory: dirname(log) });
  }

  constructor() {
    this.#process = spawn(process.env.QV_DEMO ?? releaseBuild('demo'), ['--game-only'], {
      stdio: ['pipe', 'pipe', 'inherit'],
    });
    this.#process.stdout.setEncoding('utf8').on('data', (text) => (this.#output += text));
  }

  // "join 3 red Rico", "say 3 hello" and so on; see tools/demo/by_hand.h.
  play(...actions) {
    for (const action of actions) this.#process.stdin.write(`${action}\n`);
  }

  // Waits for an RCON command that starts with the string or matches the regular expression.
  received(command) {
    const source = command.source ?? command.replace(/\W/g, '\\$&');
    return this.#printed(new RegExp(`^ *bot +\\| ${source}`, 'm'));
  }

  async stop() {
    this.#process.stdin.end();
    if (this.#process.exitCode === null) await once(this.#process, 'exit');
  }

  #printed(pattern) {
    return eventually(
      () => this.#output.match(pattern),
      () => `${pattern} in:\n${this.#output}`,
    );
  }
}
