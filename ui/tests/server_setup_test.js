import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { test } from 'node:test';

import { fleetFixture, writeIn } from './support/fleet.js';
import { Game } from './support/game.js';
import { button, checkAppearance, dialog, field, fill, link, see } from './support/page.js';
import { eventually } from './support/wait.js';

const fixture = fleetFixture();

async function storedConfig(bot) {
  return (await fixture.master.api('GET', `/servers/${bot.id}/config`)).config;
}

test('a new bot is connected to an existing game server, keeping its plugin settings', async (t) => {
  const game = await Game.start();
  t.after(() => game.stop());
  const bot = await fixture.addBot('Fresh', { game: false });
  bot.restartOnExit('client');
  const cfg = `set net_port "${game.port}"\nset rconPassword "${game.password}"\n`;
  const cfgPath = writeIn(bot, '.q3a/q3ut4/server.cfg', cfg);
  const otherCfg = 'set net_port 1\nset g_log other.log\n';
  const otherPath = writeIn(bot, '.q3a/q3ut4/other.cfg', otherCfg);

  const page = await fixture.open(t, `/servers/${bot.id}`);
  await link(page, 'connect an existing one').click();
  await button(page, 'Fill in from a server.cfg').click();
  await button(page, `Use ${cfgPath}`).waitFor();
  await checkAppearance(page, 'server import');

  // The answer arrives after the user has closed the dialog.
  const held = new Promise((resolve) => page.route('**/parse-config', resolve));
  await button(page, `Use ${otherPath}`).click();
  const request = await held;
  await button(dialog(page), 'Close').click();
  const reloaded = page.waitForRequest(`**/servers/${bot.id}/config`);
  await request.continue();
  await reloaded;
  assert.equal(await field(page, 'server.cfg').inputValue(), '');
  await page.unroute('**/parse-config');
  await button(page, 'Fill in from a server.cfg').click();
  const useFile = async (path) => {
    await button(page, `Use ${path}`).click();
    await dialog(page).waitFor({ state: 'detached' });
  };

  // Of two files that are chosen quickly, the last one counts.
  const requests = [];
  await page.route('**/parse-config', (route) => void requests.push(route));
  for (const path of [cfgPath, otherPath]) await button(page, `Use ${path}`).click();
  await eventually(() => requests.length === 2);
  for (const route of requests) await route.fulfill({ response: await route.fetch() });
  await dialog(page).waitFor({ state: 'detached' });
  await page.unroute('**/parse-config');
  assert.equal(await field(page, 'server.cfg').inputValue(), otherPath);
  await button(page, 'Fill in from a server.cfg').click();
  await useFile(cfgPath);
  assert.equal(await field(page, 'Game log').inputValue(), ''); // not the other server's
  await fill(page, { Address: '127.0.0.1', 'Game log': game.log });
  await button(page, 'Fill in from a server.cfg').click();
  await useFile(cfgPath); // keeps the game log, which it does not name
  await checkAppearance(page, 'server configuration');

  // Someone else changes a plugin while the form is open.
  await fixture.master.api('PUT', `/servers/${bot.id}/plugins/spawnkill`, { enabled: false });
  await button(page, 'Save').click();
  await see(page, 'The configuration was saved');
  const { plugins, server_cfg_path } = await storedConfig(bot);
  assert.equal(server_cfg_path, cfgPath);
  assert.equal(plugins.find(({ name }) => name === 'spawnkill').enabled, false);

  // After the wrong file, the stored one brings back what it does not name.
  for (const path of [otherPath, cfgPath]) {
    await button(page, 'Fill in from a server.cfg').click();
    await useFile(path);
  }
  assert.equal(await field(page, 'Game log').inputValue(), game.log);

  game.play('join 1 red Rico');
  await link(page, 'Live').click();
  await button(page, 'Manage Rico').waitFor();
});

test('an older page does not bring back the RCON password that somebody has replaced', async (t) => {
  const bot = await fixture.addBot('Shared', { game: false });
  const save = (rcon_password) =>
    fixture.master.api('PUT', `/servers/${bot.id}/config`, {
      address: '192.0.2.1',
      port: 27960,
      rcon_password,
    });
  await save('old');
  const page = await fixture.open(t, `/servers/${bot.id}/settings/configuration`);
  await field(page, 'Game log').fill('/srv/games.log');
  await save('new');
  await button(page, 'Save').click();
  await see(page, 'The configuration was saved');
  const { game_log, rcon_password } = await storedConfig(bot);
  assert.deepEqual([game_log, rcon_password], ['/srv/games.log', 'new']);
});

test('once its RCON port is cleared, a managed bot kicks on whatever game server it is moved to', async (t) => {
  const next = await Game.start();
  t.after(() => next.stop());
  const bot = await fixture.addBot('Mover');
  bot.restartOnExit('client');
  const page = await fixture.open(t, `/servers/${bot.id}/settings/configuration`);
  for (const { port, password, log, rconPort } of [
    { ...bot.game, rconPort: '1' },
    { ...bot.game, rconPort: '' },
    { ...next, rconPort: '' },
  ]) {
    await fill(page, { Address: '127.0.0.1', Port: `${port}`, 'RCON password': password });
    await fill(page, { 'RCON port': rconPort, 'Game log': log });
    await button(page, 'Save').click();
    await page.getByText('Unsaved changes').waitFor({ state: 'detached' });
    await page.reload();
    assert.equal(await field(page, 'RCON port').inputValue(), rconPort);
  }

  next.play('join 3 red Rico');
  await link(page, 'Live').click();
  await button(page, 'Manage Rico').click();
  await button(page, 'Kick').click();
  await next.received(/(client)?kick 3/);
});

test('the wizard configures a game server and hands it to the bot', async (t) => {
  const bot = await fixture.addBot('Wizard', { game: false });
  // Existing game files are not downloaded again.
  const gameFiles = dirname(writeIn(bot, 'game/q3ut4/zUrT43_001.pk3', ''));
  const page = await fixture.open(t, `/servers/${bot.id}/settings/game-server`);
  await fill(page, {
    'Installation folder': dirname(gameFiles),
    'Name in the server list': 'Night shift',
    'Public address': '127.0.0.1',
  });
  await field(page, 'Run the game server as a service').uncheck();
  const port = field(page, 'UDP port');
  const suggested = await port.inputValue();
  const changePort = async (route) => (await port.fill('1'), route.continue());
  await page.route('**/probe-ports', changePort, { times: 1 });
  await button(page, 'Check port').click();
  await page.locator('[aria-busy]').waitFor({ state: 'detached' });
  assert.equal(await port.inputValue(), '1');
  await port.fill(suggested);
  await button(page, 'Check port').click();
  await see(page, /Port \d+ is (free|in use)/);
  await checkAppearance(page, 'server wizard');

  const password = await field(page, 'RCON password').inputValue();
  await button(page, 'Install').click();
  await see(page, 'The game is installed');
  assert.match(readFileSync(join(gameFiles, 'server.cfg'), 'utf8'), /sv_hostname +"Night shift"/);
  await eventually(async () => (await storedConfig(bot)).rcon_password === password);
});

test('an installed game server is started and stopped', async (t) => {
  const bot = await fixture.addBot('Service', { game: false });
  const state = { configured: true, install_path: '/srv/game', service_name: 'urt@one.service' };
  writeIn(bot, 'state/urt-install.json', JSON.stringify(state));

  const page = await fixture.open(t, `/servers/${bot.id}/settings/game-server`);
  await button(page, 'Start').click();
  await bot.ranWithSudo('systemctl start urt@one.service');
  await button(page, 'Stop').waitFor();
  await checkAppearance(page, 'server service');
  await button(page, 'Stop').click();
  await button(dialog(page), 'Stop').click();
  await bot.ranWithSudo('systemctl stop urt@one.service');
});

test('an installation that times out is said to be possibly still running, and its result is saved', async (t) => {
  const bot = await fixture.addBot('Slow', { game: false });
  const gameFiles = dirname(writeIn(bot, 'game/q3ut4/zUrT43_001.pk3', ''));
  const page = await fixture.open(t, `/servers/${bot.id}/settings/game-server`);
  await fill(page, { 'Installation folder': dirname(gameFiles), 'Public address': '127.0.0.1' });
  await field(page, 'Run the game server as a service').uncheck();
  const json = { ok: false, message: 'Request timed out' };
  await page.route('**/wizard/install', (route) => route.fulfill({ status: 504, json }));
  await page.route('**/install-status', (route) => route.fulfill({ status: 502 }));
  const sent = page.waitForRequest('**/wizard/install');
  await button(page, 'Install').click();
  await see(page.getByRole('alert'), 'may still be running');

  const settings = (await sent).postDataJSON();
  await fixture.master.api('POST', `/servers/${bot.id}/wizard/install`, settings);
  await page.unroute('**/install-status');
  await see(page, 'The game is installed');
  assert.equal((await storedConfig(bot)).rcon_password, settings.rcon_password);
});
