import assert from 'node:assert/strict';
import { test } from 'node:test';

import { fleetFixture } from './support/fleet.js';
import {
  button,
  checkAppearance,
  dialog,
  field,
  link,
  phone,
  row,
  see,
  sentGuids,
} from './support/page.js';
import { seeRefusals } from './support/refusals.js';
import { eventually } from './support/wait.js';

const fixture = fleetFixture();

test('a master without servers says how to add one', async (t) => {
  const page = await fixture.open(t, '/');
  await see(page, 'No bot is connected');
  await checkAppearance(page, 'servers empty');
});

test('a phone finds a server, kicks one player and bans another', async (t) => {
  const { game, id } = await fixture.addBot('^1Alpha');
  game.play('join 2 red Camper', 'join 3 blue Cheater', 'say 3 <b>catch me</b>');
  const page = await fixture.open(t, '/servers', { viewport: phone });
  await see(row(page, 'Alpha'), 'ut4_casa');
  await checkAppearance(page, 'servers');

  await link(page, 'Alpha').click();
  await button(page, 'Manage Cheater').waitFor();
  await checkAppearance(page, 'server live');
  const guids = sentGuids(page);
  await button(page, 'Manage Camper').click();
  await button(page, 'Kick').click();
  await game.received(/\w*kick 2/);
  await see(page, 'Camper: the kick was sent to the bot.');

  await button(page, 'Manage Cheater').click();
  await see(dialog(page), /on this server only.*!unban/);
  await checkAppearance(page, 'server player actions');
  await button(page, 'Ban for 1 day').click();
  await see(page, 'Cheater: the ban for 1 day was sent to the bot.');
  await game.received(/\w*kick 3/);
  assert.equal(new Set(guids.filter(Boolean)).size, 2, 'each command names its player');

  await page.goto(`/servers/${id}/history/chat`);
  await see(page, '<b>catch me</b>');
  await checkAppearance(page, 'server chat');

  await link(page, 'Console').click();
  await field(page, 'Command').fill('bigtext hello');
  await page.keyboard.press('Enter');
  await game.received('bigtext hello');
  await checkAppearance(page, 'server console');
});

test('a master offers nothing that its bots do not report', async (t) => {
  const { game, id } = await fixture.addBot('Quiet');
  game.play('join 5 red Visitor');
  await eventually(async () => (await fixture.master.api('GET', '/clients?search=Visitor')).total);
  const page = await fixture.open(t, '/players');
  await link(page, 'Visitor').click();
  const player = new URL(page.url()).pathname;

  for (const [name, path, shown, absent] of [
    ['players', '/players', 'First seen', /Last seen|former names|Statistics/],
    ['player', player, 'Use !lastbans and !unban', /Last seen|no penalties|Aliases|Statistics/],
    ['audit log', '/history/audit-log', 'no kick, ban or console command', /Votes/],
    ['server history', `/servers/${id}/history`, 'Use !lastbans and !unban', /Votes|Audit log/],
    ['known players', `/servers/${id}/users/known`, 'Visitor', /Mark/],
    ['map settings', '/settings/map-repository', 'Map scan interval', /Download folder/],
  ]) {
    await page.goto(path);
    await see(page, shown);
    await checkAppearance(page, `master ${name}`);
    assert.doesNotMatch(await page.locator('body').innerText(), absent);
  }
});

test('a silent game server is reported, and so is a ban that the bot does not confirm', async (t) => {
  const bot = await fixture.addBot('Frozen');
  bot.game.play('join 6 red Stale');
  const page = await fixture.open(t, `/servers/${bot.id}/live`);
  await button(page, 'Manage Stale').waitFor();
  bot.game.play('silence');
  await see(page.getByRole('alert'), /may be out of date.*no reply from the game server/);
  await checkAppearance(page, 'server silent');

  await button(page, 'Manage Stale').click();
  bot.child.kill('SIGSTOP');
  await button(page, 'Ban permanently').click();
  await button(page, 'Ban').click();
  await see(page, 'The bot is offline');
  await see(dialog(page).getByRole('alert'), 'Stale: the permanent ban was not confirmed.');
  await checkAppearance(page, 'server unconfirmed ban');
  await button(dialog(page), 'Close').click();
  await see(page, 'The player list is not available.');
});

test('a bot without a game server is not shown as online', async (t) => {
  const { id } = await fixture.addBot('Unready', { game: false });
  const page = await fixture.open(t, '/servers');
  for (const [address, state] of [
    ['192.0.2.1', 'Waiting for the game server'],
    ['0.0.0.0', 'Waiting for configuration'],
  ]) {
    fixture.master.sql(`UPDATE servers SET address = '${address}', port = 27960 WHERE id = ${id}`);
    await see(row(page, 'Unready'), state);
  }
  await see(page, '1 waiting');
  await checkAppearance(page, 'servers waiting');
  await link(page, 'Unready').click();
  await see(page, 'This bot waits for its configuration');
  await checkAppearance(page, 'server waiting');

  fixture.master.sql(`UPDATE servers SET address = '192.0.2.1' WHERE id = ${id}`);
  await see(page.getByRole('alert'), 'waits for a usable configuration');

  fixture.master.sql(`UPDATE servers SET address = '0.0.0.0' WHERE id = ${id}`);
  await page.goto(`/servers/${id}/settings/bot`);
  await button(page, 'Remove server').click();
  await see(dialog(page), 'it cannot remove itself: first run sudo uninstall-qv.sh');
  await field(page, 'Type “Unready” to confirm').fill('Unready');
  await button(dialog(page), 'Remove server').click();
  await see(page, 'its bot still waits for a usable configuration');
});

test('a player is muted, the map is changed and a plugin is switched off', async (t) => {
  const { game, id } = await fixture.addBot('Bravo');
  game.play('join 4 red Loud');
  const page = await fixture.open(t, `/servers/${id}/live`);
  await button(page, 'Manage Loud').click();
  await button(page, 'Mute').click();
  await game.received('mute 4');

  await button(page, 'Change map').click();
  await field(dialog(page), 'Map').fill('ut4_abbey');
  await button(dialog(page), 'Change map').click();
  await game.received('map ut4_abbey');

  await page.goto(`/servers/${id}/plugins/list/spawnkill`);
  await see(page, 'These are the defaults.');
  await page.getByRole('switch').click();
  await page.getByText('These are the defaults.').waitFor({ state: 'detached' });
  const { plugins } = await fixture.master.api('GET', `/servers/${id}/plugins`);
  assert.deepEqual(
    plugins.map(({ name, enabled }) => [name, enabled]),
    [['spawnkill', false]],
  );
});

test('a viewer sees the servers but none of their settings', async (t) => {
  const account = { username: 'guest', password: 'guest-password', role: 'viewer' };
  await fixture.master.api('POST', '/users', account);
  const session = await fixture.master.api('POST', '/auth/login', account);
  await fixture.addBot('Watched', { game: false });
  const page = await fixture.open(t, '/', { session });
  await link(page, 'Watched').click();
  await see(page, 'no game server yet');
  for (const name of ['Settings', 'Users', 'Hubs', 'Install one']) {
    assert.equal(await link(page, name).count(), 0, name);
  }
});

test('a bot that dies is shown as offline, and is removed by typing its name', async (t) => {
  const bot = await fixture.addBot('Doomed');
  const page = await fixture.open(t, `/servers/${bot.id}`);
  await see(page, 'Nobody is on the server');
  bot.game.play('silence serverinfo'); // keeps the bot from finishing its start
  bot.restartOnExit('client');
  bot.child.kill('SIGKILL');
  await see(page, 'The bot is starting…');
  await bot.stop();
  await see(page, 'The bot is offline');
  await checkAppearance(page, 'server offline');

  await page.goto(`/servers/${bot.id}/settings/bot`);
  assert.equal(await button(page, 'Restart').isDisabled(), true);
  await field(page, 'Channel').selectOption('production');
  await button(page, 'Save').click();
  await eventually(async () => {
    const server = await fixture.master.api('GET', `/servers/${bot.id}`);
    return server.update_channel === 'production';
  });

  await button(page, 'Remove server').click();
  const name = field(page, 'Type “Doomed” to confirm');
  await name.fill('doomed');
  assert.equal(await name.evaluate((input) => input.checkValidity()), false);
  await checkAppearance(page, 'server removal');
  await name.fill('Doomed');
  await button(dialog(page), 'Remove server').click();
  await page.waitForURL('**/servers');
  await assert.rejects(fixture.master.api('GET', `/servers/${bot.id}`), /404/);

  const warning = page.getByText('its bot is not connected');
  await warning.waitFor();
  assert.equal(await page.getByText('was told to uninstall').count(), 0);
  await page.reload();
  await warning.waitFor();
  await checkAppearance(page, 'removal warning');
  await button(page, 'Dismiss warning').click();
  await warning.waitFor({ state: 'detached' });
});

test("a managed game server's refusals are shown as errors", async (t) => {
  const { id } = await fixture.addBot('Strict');
  await seeRefusals(await fixture.open(t, `/servers/${id}/console`), `/servers/${id}`);
});
