import assert from 'node:assert/strict';
import { test } from 'node:test';

import { button, checkAppearance, dialog, field, link, row, see } from './support/page.js';
import { standaloneFixture } from './support/standalone.js';
import { eventually } from './support/wait.js';

// Players, History and Statistics: the pages that show what the bot has recorded.
const fixture = standaloneFixture(() => ({ plugins: [{ name: 'spamcontrol', enabled: false }] }));

test('a player is found by a former name and put into the highest group', async (t) => {
  const player = await fixture.join(1, 'red', 'Oldname');
  await fixture.join(2, 'blue', '^4[WWW]^7Bystander_With_A_Long_Name');
  fixture.game.play('name 1 Newname');
  await eventually(
    async () => (await fixture.bot.api('GET', `/aliases?client_id=${player.id}`)).aliases.length,
  );

  const page = await fixture.open(t, '/players');
  await row(page, 'Bystander').waitFor();
  await field(page, 'Include former names').click();
  await page.getByRole('searchbox').fill('Oldname');
  await row(page, 'Bystander').waitFor({ state: 'detached' });
  await page.reload();
  await page.getByRole('table').getByRole('link').click();
  await see(page, 'LR-300');

  await button(page, 'Change group').click();
  await field(page, 'Group').selectOption({ label: 'Super Admin (level 100)' });
  await button(page, 'Save').click();
  await dialog(page).waitFor({ state: 'detached' });
  assert.equal(
    (await fixture.bot.api('GET', `/players/${player.id}`)).client.group_name,
    'Super Admin',
  );
  await button(page, 'Change group').click();
  await field(page, 'Group').selectOption({ label: 'Guest (level 0)' });
  await button(page, 'Save').click();
  await see(dialog(page).getByRole('alert'), 'This is the last Super Admin.');
  page.once('dialog', (question) => question.accept());
  await button(dialog(page), 'Cancel').click();
  // The list derives the group from group_bits, which is 2^62 here.
  await link(page.getByRole('main'), 'Players').click();
  await row(page, 'Super Admin').waitFor();
  await checkAppearance(page, 'players');

  fixture.bot.sql(`INSERT INTO clients (guid, name)
    SELECT 'crowd' || value, 'Crowd ' || value FROM generate_series(1, 51)`);
  await field(page, 'Include former names').click();
  await page.getByRole('searchbox').fill('Crowd');
  await see(page, 'More players may match.');
  await page.getByRole('searchbox').fill('Crowd 51');
  await page.getByText('More players may match.').waitFor({ state: 'detached' });
});

test('a ban is listed, lifted and audited', async (t) => {
  const name = '[WWW]Griefer_With_A_Long_Name';
  const player = await fixture.join(3, 'red', name);
  await fixture.bot.api('POST', '/players/3/ban', { reason: 'blocking the spawn' });
  await fixture.join(8, 'blue', 'Camper');
  await fixture.bot.api('POST', '/players/8/ban', { reason: 'camping', duration: 30 });
  const page = await fixture.open(t, '/history');
  await page.clock.setSystemTime(Date.now() + 3_600_000);
  await page.reload();
  await see(row(page, 'Camper'), /Ends in \d+ minutes/);
  await button(row(page, 'Camper'), 'Lift bans').waitFor();
  await see(row(page, 'Griefer'), 'Permanent');
  await see(page, 'Those given in this interface are in the audit log only.');
  await checkAppearance(page, 'history bans');
  await button(row(page, 'Griefer'), 'Lift bans').click();
  await button(dialog(page), 'Lift bans').click();
  await see(row(page, 'Griefer'), 'Lifted');
  const { penalties } = await fixture.bot.api('GET', `/penalties?client_id=${player.id}&type=Ban`);
  assert.deepEqual(
    penalties.map((penalty) => penalty.inactive),
    [true],
  );

  await link(page, name).click();
  await see(row(page, 'blocking the spawn'), 'Lifted');
  await checkAppearance(page, 'player with a penalty');
  await page.goBack();

  await link(page, 'Audit log').click();
  await see(row(page, 'unban'), 'admin');
  await checkAppearance(page, 'history audit log');
});

test('chat is paged and searched, and the address keeps both', async (t) => {
  await fixture.join(4, 'blue', 'Talker');
  fixture.game.play(...Array.from({ length: 55 }, (_, index) => `say 4 line ${index + 1} of many`));
  await eventually(
    async () => (await fixture.bot.api('GET', '/chat?query=line 55')).messages.length,
  );

  const page = await fixture.open(t, '/history/chat');
  await see(page, 'line 55 of');
  await checkAppearance(page, 'history chat');
  await button(page, 'Older').click();
  await see(page, 'line 1 of');
  await page.reload();
  await see(page, 'line 5 of');
  assert.equal(await row(page, 'Talker').count(), 5);
  await page.getByRole('searchbox').fill('line 42');
  await see(page.getByRole('table'), 'line 42 of');
  assert.equal(await row(page, 'Talker').count(), 1);
});

test('a vote appears in the history', async (t) => {
  await fixture.join(5, 'blue', 'Voter');
  fixture.game.play('vote 5 nextmap ut4_abbey');
  await eventually(async () => (await fixture.bot.api('GET', '/votes')).votes.length);
  const page = await fixture.open(t, '/history/votes');
  await see(row(page, 'Voter'), 'nextmap ut4_abbey');
  await checkAppearance(page, 'history votes');
});

test('stored statistics are ranked and shown on the player page', async (t) => {
  const best = await fixture.join(6, 'red', '^1Sharp^7shooter');
  const other = await fixture.join(7, 'blue', 'Target');
  fixture.bot.sql(`
    INSERT INTO xlr_playerstats (client_id, kills, deaths, ratio, skill, winstreak, rounds) VALUES
      (${other.id}, 310, 655, 0.47, 872.5, 4, 120), (${best.id}, 12840, 5120, 2.51, 1733.2, 31, 980);
    INSERT INTO xlr_weaponstats (client_id, name, kills, deaths) VALUES
      (${best.id}, 'UT_MOD_SR8', 7400, 1200), (${best.id}, 'UT_MOD_LR300', 4100, 2600);
    INSERT INTO xlr_weaponusage (name, kills, deaths) VALUES
      ('UT_MOD_LR300', 52000, 52000), ('UT_MOD_SR8', 31000, 31000), ('UT_MOD_KNIFE', 900, 900);
    INSERT INTO xlr_mapstats (name, kills, suicides, rounds) VALUES
      ('ut4_turnpike', 48000, 310, 1900), ('ut4_abbey', 21000, 120, 800);`);

  const page = await fixture.open(t, '/statistics');
  const firstRows = {
    Weapons: /^LR300\s*52,000/,
    Maps: /^ut4_turnpike\s*1,900/,
    Leaderboard: /^1\s*Sharpshooter\s*1,733/,
  };
  for (const [tab, firstRow] of Object.entries(firstRows)) {
    await link(page.getByRole('main'), tab).click();
    await page.locator('tbody tr').first().filter({ hasText: firstRow }).waitFor();
    await checkAppearance(page, `statistics ${tab}`);
  }
  await link(page, 'Sharpshooter').click();
  await see(page.getByRole('region', { name: 'Statistics' }), /Kills\s*12,840/);
  await checkAppearance(page, 'player');
});
