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

  await button(page, 'Manage Cheater').click();
  await button(page, 'Ban for 1 day').click();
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
  assert.equal(await page.getByText('was removed').count(), 0);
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
