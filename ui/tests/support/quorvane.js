import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';

import { releaseBuild } from './game.js';
import { eventually } from './wait.js';

export const admin = { username: 'admin', password: 'admin-password' };

let lastPort = 27_000 + 50 * (process.pid % 100);

// Below the range from which the kernel picks ports, so that no connection takes it before its
// server starts.
export async function freePort() {
  const port = ++lastPort;
  const server = createServer().listen(port, '127.0.0.1');
  try {
    await once(server, 'listening');
  } catch {
    return freePort();
  }
  await new Promise((resolve) => server.close(resolve));
  return port;
}

// TOML for an object of tables. An array is an array of tables; nested objects become inline tables.
function toToml(config) {
  const value = (item) =>
    item?.constructor === Object ? `{ ${pairs(item).join(', ')} }` : JSON.stringify(item);
  const pairs = (table) => Object.entries(table).map(([key, item]) => `${key} = ${value(item)}`);
  const section = (header, table) => [header, ...pairs(table), ''];
  return Object.entries(config)
    .flatMap(([name, table]) =>
      Array.isArray(table)
        ? table.flatMap((each) => section(`[[${name}]]`, each))
        : section(`[${name}]`, table),
    )
    .join('\n');
}

// The executable in any run mode, in a temporary directory that is also its HOME.
export class Quorvane {
  directory = mkdtempSync(join(tmpdir(), 'quorvane-ui-'));
  configPath = join(this.directory, 'quorvane.toml');
  output = '';
  child; // the latest process
  url; // of the web interface
  session; // the administrator's

  // `tables` is merged, table by table, into a configuration for `game` (optional) with the web
  // interface on a free port. Returns when the administrator can sign in, if there is an interface.
  async start({ mode = 'standalone', game, tables = {} } = {}) {
    const config = {
      quorvane: { bot_name: 'Test', database: `sqlite://${this.directory}/bot.db`, logfile: '' },
      server: {
        public_ip: '127.0.0.1',
        port: game?.port ?? 27960,
        rcon_password: game?.password ?? 'unused',
        ...(game && { game_log: game.log }),
      },
      web: {
        enabled: ['standalone', 'master'].includes(mode),
        bind_address: '127.0.0.1',
        port: await freePort(),
        admin_password: admin.password,
        jwt_secret: 'a-secret-that-keeps-sessions-across-restarts',
      },
      update: { enabled: false, url: 'http://127.0.0.1:1' },
      map_repo: { enabled: false },
    };
    for (const [name, table] of Object.entries(tables)) {
      config[name] = Array.isArray(table) ? table : { ...config[name], ...table };
    }
    writeFileSync(this.configPath, toToml(config));
    this.launch(mode);

    if (config.web.enabled) {
      this.url = `http://127.0.0.1:${config.web.port}`;
      this.session = await eventually(
        () => this.api('POST', '/auth/login', admin),
        () => `the web interface:\n${this.output}`,
      );
    }
    return this;
  }

  // Starts the process with the existing configuration file. Programs in `bin` in its directory
  // take precedence over the system's.
  launch(mode) {
    const executable = process.env.QV_EXECUTABLE ?? releaseBuild('quorvane');
    const PATH = join(this.directory, 'bin') + delimiter + process.env.PATH;
    this.child = spawn(executable, ['--mode', mode, this.configPath], {
      cwd: this.directory,
      env: { ...process.env, HOME: this.directory, PATH },
      stdio: ['ignore', 'pipe', 'inherit'],
    });
    this.child.stdout.setEncoding('utf8').on('data', (text) => (this.output += text));
  }

  // Calls the API as the administrator. Throws unless the status is 2xx.
  async api(method, path, body) {
    const response = await fetch(`${this.url}/api/v1${path}`, {
      method,
      headers: {
        Authorization: `Bearer ${this.session?.token}`,
        'Content-Type': 'application/json',
      },
      body: JSON.stringify(body),
    });
    const text = await response.text();
    if (!response.ok) throw new Error(`${method} ${path}: ${response.status} ${text}`);
    return text && JSON.parse(text);
  }

  // For data that nothing in the API or the game can create.
  sql(statements) {
    execFileSync('sqlite3', ['-cmd', '.timeout 10000', join(this.directory, 'bot.db'), statements]);
  }

  configText() {
    return readFileSync(this.configPath, 'utf8');
  }

  async stop() {
    this.child?.kill('SIGKILL'); // a test may fail before it starts the process
    await eventually(() => !this.child || (this.child.exitCode ?? this.child.signalCode) !== null);
    rmSync(this.directory, { recursive: true, force: true });
  }
}
