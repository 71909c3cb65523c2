import assert from 'node:assert/strict';
import { once } from 'node:events';
import { readFileSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { join } from 'node:path';
import { after, test } from 'node:test';

import { button, checkAppearance, dialog, field, fill, link, row, see } from './support/page.js';
import { standaloneFixture } from './support/standalone.js';

const mapFile = `PK\x03\x04${'map data '.repeat(500)}`;
const repository = createServer((request, response) => {
  response.end(
    request.url.endsWith('.pk3') ? mapFile : '<a href="ut4_orbital.pk3">ut4_orbital.pk3</a>',
  );
});
after(() => repository.close());

const cyclePath = () => join(fixture.game.directory, 'mapcycle.txt');

const fixture = standaloneFixture(async ({ game }) => {
  await once(repository.listen(0, '127.0.0.1'), 'listening');
  const sources = [`http://127.0.0.1:${repository.address().port}/q3ut4/`];
  return { map_repo: { enabled: true, sources, download_dir: game.directory } };
});

async function storedConfig(name) {
  const { configs } = await fixture.bot.api('GET', '/map-configs');
  return configs.find((config) => config.map_name === name);
}

test('installed maps are scanned and played', async (t) => {
  const page = await fixture.open(t, '/maps');
  await button(page, 'Rescan').click();
  await see(row(page, 'ut4_casa'), 'Playing');
  await checkAppearance(page, 'maps installed');
  await button(page, 'Play ut4_abbey').click();
  await button(dialog(page), 'Change map').click();
  await fixture.game.received('map ut4_abbey');
});

test('the cycle is edited, and a missing map is imported from the repository', async (t) => {
  const settings = '{\n  g_gametype "3"\n}\n';
  writeFileSync(cyclePath(), `ut4_casa\n${settings}ut4_turnpike\n${settings}ut4_abbey\n`);
  const page = await fixture.open(t, '/maps/repository');
  await button(page, 'Refresh').click();
  await row(page, 'ut4_orbital.pk3').waitFor();
  await checkAppearance(page, 'maps repository');

  await link(page, 'Cycle').click();
  await button(page, 'Remove ut4_turnpike').click();
  await button(page, 'Move ut4_abbey up').click();
  await field(page, 'Map to add').fill('orbital');
  await field(page, 'Map to add').dispatchEvent('keydown', { key: 'Enter' }); // picks a suggestion
  await field(page, 'Map to add').fill('ut4_orbital');
  await button(page, 'Save').click(); // refused, because the typed map would be left out
  await page.locator('input:invalid:focus').waitFor();
  await page.keyboard.press('Enter');
  await see(page, 'Not installed');
  await checkAppearance(page, 'maps cycle');
  await button(page, 'Import ut4_orbital.pk3').click();
  await page.getByText('Not installed').waitFor({ state: 'detached' });
  assert.equal(readFileSync(join(fixture.game.directory, 'ut4_orbital.pk3'), 'utf8'), mapFile);

  await button(page, 'Save').click();
  await see(page, 'The map cycle was saved.');
  assert.equal(readFileSync(cyclePath(), 'utf8'), `ut4_abbey\nut4_casa\n${settings}ut4_orbital\n`);
});

test('settings of a map are created, changed and deleted', async (t) => {
  const page = await fixture.open(t, '/maps/settings');
  await link(page, 'Add map').click();
  await fill(page, { Map: 'ut4_moon', Gravity: '100' });
  await field(page, 'Game type').selectOption({ label: 'Bomb' });
  await button(page, 'Save').click();
  await see(row(page, 'ut4_moon'), 'Gravity: 100');
  await checkAppearance(page, 'maps settings');

  await link(page, 'ut4_moon').click();
  await field(page, 'Gravity').fill('');
  await field(page, 'Friendly fire').selectOption({ label: 'Off' });
  await checkAppearance(page, 'maps settings form');
  const { id, ...before } = await storedConfig('ut4_moon');
  await fixture.bot.api('PUT', `/map-configs/${id}`, { ...before, timelimit: 15 });
  await button(page, 'Save').click();
  await see(page, 'They apply when the map starts.');
  const { gametype, g_gravity, g_friendlyfire, timelimit } = await storedConfig('ut4_moon');
  assert.deepEqual([gametype, g_gravity, g_friendlyfire, timelimit], ['8', null, 0, 15]);

  await button(page, 'Delete').click();
  await button(dialog(page), 'Delete').click();
  await link(page, 'Add map').waitFor();
  assert.equal(await storedConfig('ut4_moon'), undefined);
});

test('an answer that arrives on another page does not lead away from it', async (t) => {
  await fixture.bot.api('POST', '/map-configs', { map_name: 'ut4_late' });
  const page = await fixture.open(t, '/maps/settings/map/ut4_late');
  const held = new Promise((resolve) => page.route('**/map-configs/*', resolve));
  await button(page, 'Delete').click();
  await button(dialog(page), 'Delete').click();
  const request = await held;
  await button(dialog(page), 'Close').click();
  await link(page, 'Console').click();
  await field(page, 'Command').fill('status');
  await request.continue();
  await see(page, 'The settings were deleted.');
  assert.equal(await field(page, 'Command').inputValue(), 'status');
});

test('a game type that nobody has chosen is neither shown nor saved', async (t) => {
  const automatic = { gametype: '3', supported_gametypes: '0,3,4', source: 'auto', skiprandom: 1 };
  await fixture.bot.api('POST', '/map-configs', { map_name: 'ut4_swim', ...automatic });
  const page = await fixture.open(t, '/maps/settings');
  await see(row(page, 'ut4_swim'), 'Unchanged');
  await link(page, 'ut4_swim').click();
  await field(page, 'Time limit (minutes)').fill('20');
  await button(page, 'Save').click();
  await see(page, 'They apply when the map starts.');
  const { gametype, supported_gametypes, timelimit, skiprandom } = await storedConfig('ut4_swim');
  assert.deepEqual([gametype, supported_gametypes, timelimit, skiprandom], ['', '', 20, 1]);
});

test('a default replaces edited settings only when asked to', async (t) => {
  await fixture.bot.api('POST', '/map-configs', { map_name: 'ut4_kingdom', timelimit: 5 });
  const page = await fixture.open(t, '/maps/defaults');
  await checkAppearance(page, 'maps defaults');
  await link(page, 'ut4_kingdom').click();
  await field(page, 'Time limit (minutes)').fill('25');
  await field(page, 'Game type').selectOption({ label: 'Bomb' });
  await button(page, 'Save').click();

  for (const [overwrite, message, timelimit] of [
    [false, 'were kept', 5],
    [true, 'were replaced', 25],
  ]) {
    await button(page, 'Propagate').click();
    await field(page, 'Also replace edited settings').setChecked(overwrite);
    await button(dialog(page), 'Propagate').click();
    await see(page, message);
    assert.equal((await storedConfig('ut4_kingdom')).timelimit, timelimit);
  }
  await link(page, 'Settings').last().click();
  await see(row(page, 'ut4_kingdom'), 'Unchanged if supported, else Bomb');

  await page.route('**/map-config-defaults', (route) => route.abort());
  await page.goto('/maps/defaults/new');
  await field(page, 'Map').fill('ut4_kingdom');
  for (const message of ['does not answer', 'already has a default']) {
    await button(page, 'Save').click();
    await see(page.getByRole('alert'), message);
    await page.unroute('**/map-config-defaults');
  }
});
