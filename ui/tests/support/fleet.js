import { execFileSync } from 'node:child_process';
import { accessSync, constants, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { after, before } from 'node:test';

import { openBrowser } from './browser.js';
import { Game } from './game.js';
import { openPage } from './page.js';
import { Quorvane, freePort } from './quorvane.js';
import { eventually } from './wait.js';

// Writes a file below the process's directory and returns its path.
export function writeIn(process, name, contents, mode = 0o644) {
  const path = join(process.directory, name);
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, contents, { mode });
  // A search of PATH would pass over a program that cannot run and go on to the system's.
  if (mode & constants.S_IXUSR) accessSync(path, constants.X_OK);
  return path;
}

// The [master] keys for a new certificate authority and a certificate for 127.0.0.1.
function createCertificates(directory) {
  const create = (name, ...options) => {
    const [cert, key] = ['pem', 'key'].map((suffix) => join(directory, `${name}.${suffix}`));
    const request = 'req -x509 -nodes -days 2 -newkey ec -pkeyopt ec_paramgen_curve:prime256v1';
    const files = ['-subj', `/CN=${name}`, '-out', cert, '-keyout', key];
    execFileSync('openssl', [...request.split(' '), ...files, ...options], { stdio: 'pipe' });
    return [cert, key];
  };
  const [ca_cert, ca_key] = create('authority');
  const extension = ['-addext', 'subjectAltName=IP:127.0.0.1'];
  const [tls_cert, tls_key] = create('master', '-CA', ca_cert, '-CAkey', ca_key, ...extension);
  return { ca_cert, ca_key, tls_cert, tls_key };
}

// Records its arguments in place of changing this machine. It knows one service, which is running
// if the last start or stop command was a start, and refuses the commands named in "sudo.refused".
const recordingSudo = `#!/bin/sh
if echo "$*" | grep -qsFf "$HOME/sudo.refused"; then echo 'a password is required' >&2; exit 1; fi
case "$*" in
*' tee '*) cat >/dev/null ;;
*' is-active '*) grep -E ' (start|stop) ' "$HOME/sudo.log" | tail -1 | grep -q ' start ' && echo active ;;
esac
echo "$*" >>"$HOME/sudo.log"
`;

// A client bot or a hub. It has the property `id`.
class Member extends Quorvane {
  #isStopped = false;

  // Pairs through quick-connect and returns the keys that [client] and [hub] have in common.
  async pair(master, server_name, client_kind, token) {
    token ??= (await master.api('POST', '/pairing/enable', {})).token;
    const paired = await master.api('POST', '/pairing/pair', { token, server_name, client_kind });
    this.id = paired.server_id;
    writeIn(this, 'bin/sudo', recordingSudo, 0o755);
    writeIn(this, 'bin/systemctl', '#!/bin/sh\nexit 1\n', 0o755);
    return {
      master_url: paired.master_sync_url,
      tls_cert: writeIn(this, 'own.pem', paired.client_cert),
      tls_key: writeIn(this, 'own.key', paired.client_key, 0o600),
      ca_cert: writeIn(this, 'authority.pem', paired.ca_cert),
    };
  }

  // A bot exits when it receives a new configuration and relies on systemd to start it again.
  restartOnExit(mode) {
    this.child.once('exit', () => {
      if (this.#isStopped) return;
      this.launch(mode);
      this.restartOnExit(mode);
    });
  }

  ranWithSudo(command) {
    const log = join(this.directory, 'sudo.log');
    return eventually(() => readFileSync(log, 'utf8').includes(command));
  }

  stop() {
    this.#isStopped = true;
    return super.stop();
  }
}

// A master and a browser for the tests of one file, which add bots and hubs. `configure` gets the
// fixture before the master starts and returns additional configuration tables.
export function fleetFixture(configure = () => ({})) {
  const master = new Quorvane();
  const started = [];
  const track = (process) => (started.unshift(process), process);
  const logged = (member, text) =>
    eventually(
      () => member.output.includes(text),
      () => `"${text}" in:\n${member.output}`,
    );

  const fixture = {
    master,

    open(t, path, options = {}) {
      const { browser } = fixture;
      return openPage(t, browser, master.url + path, { session: master.session, ...options });
    },

    // With a game server, which is the bot's property `game`, unless `options.game` is false.
    async addBot(server_name, options = {}) {
      const game = options.game === false ? undefined : track(await Game.start());
      const bot = Object.assign(track(new Member()), { game });
      const link = await bot.pair(master, server_name, 'server');
      const client = { ...link, server_name, sync_interval: 1, heartbeat_interval: 1 };
      const server = game ? {} : { public_ip: '', port: 0, rcon_password: '' };
      await bot.start({ mode: 'client', game, tables: { client, server } });
      await logged(bot, game ? 'Log tailer started' : 'Registered with master');
      return bot;
    },

    async addHub(hub_name, token) {
      const member = track(new Member());
      const hub = {
        ...(await member.pair(master, hub_name, 'hub', token)),
        hub_name,
        clients_root: join(member.directory, 'clients'),
        urt_install_root: join(member.directory, 'games'),
        heartbeat_interval: 5,
      };
      await member.start({ mode: 'hub', tables: { hub } });
      await logged(member, 'Hub registered with master');
      return member;
    },
  };

  before(async () => {
    fixture.browser = await openBrowser();
    const listener = { bind_address: '127.0.0.1', port: await freePort() };
    const tables = { master: { ...listener, ...createCertificates(master.directory) } };
    await master.start({ mode: 'master', tables: { ...tables, ...(await configure(fixture)) } });
  });
  after(async () => {
    await fixture.browser?.close();
    for (const process of [...started, master]) await process.stop();
  });
  return fixture;
}
