import assert from 'node:assert/strict';
import { test } from 'node:test';

import { fleetFixture } from './support/fleet.js';
import { button, checkAppearance, dialog, field, fill, link, row, see } from './support/page.js';
import { eventually } from './support/wait.js';

const fixture = fleetFixture();

test('a member of an assigned group can use admin commands on that server', async (t) => {
  const { game, id } = await fixture.addBot('Alpha');
  game.play('join 1 red Rico', 'join 2 blue Camper');
  await eventually(async () => (await fixture.master.api('GET', '/clients')).clients.length === 2);

  const page = await fixture.open(t, '/player-groups');
  await button(page, 'New group').click();
  await fill(page, { Name: 'Staff', Description: 'Trusted everywhere' });
  await button(page, 'Create group').click();
  await button(page, 'Add member').click();
  // Choosing sends no request, because a late answer would replace the next choice.
  await page.route('**/players/*', (route) => route.abort());
  await field(page, 'Find a player').fill('camp');
  await dialog(page)
    .getByRole('button', { name: /Camper/ })
    .click();
  await eventually(() => field(page, 'GUID').inputValue());
  await field(page, 'Find a player').fill('ric');
  assert.equal(await field(page, 'GUID').inputValue(), '');
  await dialog(page).getByRole('button', { name: /Rico/ }).waitFor();
  await checkAppearance(page, 'player group add member');
  await dialog(page).getByRole('button', { name: /Rico/ }).click();
  await eventually(() => field(page, 'GUID').inputValue());
  // The bits of this level are beyond the precision of a JavaScript number.
  await field(page, 'Level').selectOption(String(1n << 61n));
  await button(dialog(page), 'Add member').click();
  await see(row(page, 'Rico'), '(80)');
  await button(page, 'Assign Alpha').click();
  await see(row(page, 'Alpha'), 'Assigned');
  await checkAppearance(page, 'player group');

  await eventually(async () => {
    const { data } = await fixture.master.api('GET', `/servers/${id}/players`);
    return data.players.some(({ level }) => level === 80);
  });
  game.play('say 1 !kick Camper camping');
  await game.received(/\w*kick 2/);

  await page.goto('/players');
  await see(page, 'Fleet level');
  assert.doesNotMatch(await row(page, 'Rico').innerText(), /Guest/);

  await page.goto(`/servers/${id}/users`);
  await link(row(page, 'Rico'), 'Staff').waitFor();
  await checkAppearance(page, 'server rights');

  await link(row(page, 'Rico'), 'Staff').click();
  await button(page, 'Edit Rico').click();
  await field(page, 'Level').selectOption(String(1n << 62n));
  await button(dialog(page), 'Save').click();
  await see(row(page, 'Rico'), '(100)');

  const other = await fixture.open(t, new URL(page.url()).pathname);
  await button(other, 'Edit Rico').click();
  await button(page, 'Edit Rico').click();
  await field(page, 'Level').selectOption(String(1n << 20n));
  await button(dialog(page), 'Save').click();
  await see(row(page, 'Rico'), '(20)');
  await field(other, 'Note').fill('Demoted');
  await button(dialog(other), 'Save').click();
  await see(row(other, 'Demoted'), '(20)');
  await button(other, 'Edit Rico').click();
  await field(other, 'Note').fill('Removed');
  await button(page, 'Remove Rico').click();
  await button(dialog(page), 'Remove').click();
  await see(page, 'was removed');
  await button(dialog(other), 'Save').click();
  await see(dialog(other).getByRole('alert'), 'no longer a member');
  assert.deepEqual((await fixture.master.api('GET', `/servers/${id}/users`)).users, []);
});

test('the groups of a server are put in order, and a deleted one is gone from it', async (t) => {
  const { id } = await fixture.addBot('Bravo', { game: false });
  for (const name of ['Clan', 'Friends']) {
    await fixture.master.api('POST', '/player-groups', { name });
  }
  const assigned = async () => {
    const { player_groups } = await fixture.master.api('GET', `/servers/${id}/player-groups`);
    return player_groups.map(({ name }) => name);
  };

  const page = await fixture.open(t, `/servers/${id}/users/groups`);
  await field(page, 'Add a group').selectOption('Clan');
  await field(page, 'Add a group').selectOption('Friends');
  await button(page, 'Move Friends up').click();
  await button(page, 'Save').click();
  await see(page, 'were saved');
  assert.deepEqual(await assigned(), ['Friends', 'Clan']);
  await checkAppearance(page, 'server groups');

  await link(page, 'Clan').click();
  await button(page, 'Delete group').click();
  await button(dialog(page), 'Delete group').click();
  await page.waitForURL('**/player-groups');
  assert.deepEqual(await assigned(), ['Friends']);
  await checkAppearance(page, 'player groups');
});

test('known players show levels given in the game, and who may be evading a ban', async (t) => {
  const { id } = await fixture.addBot('Charlie', { game: false });
  fixture.master.sql(`
    INSERT INTO clients (id, guid, name, ip) VALUES (90, 'BANNED', 'Cheater', '192.0.2.9');
    INSERT INTO penalties (type, client_id, reason) VALUES ('Ban', 90, 'aimbot');
    INSERT INTO clients (id, guid, name) VALUES (91, 'OTHER', 'Bystander');
    INSERT INTO pushed_rights (server_id, client_id, group_bits) VALUES (${id}, 91, 4);
    INSERT INTO server_clients (server_id, client_guid, last_name, last_ip) VALUES
      (${id}, 'AGAIN', 'Newcomer', '192.0.2.9'), (${id}, 'OTHER', 'Bystander', '192.0.2.10');`);

  const page = await fixture.open(t, `/servers/${id}/users/known`);
  await see(row(page, 'Newcomer'), 'Same address');
  await see(row(page, 'Bystander'), 'In-game level at last visit');
  await checkAppearance(page, 'server known players');
  await field(page, 'Marked only').click();
  await row(page, 'Bystander').waitFor({ state: 'detached' });
});
