import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { test } from 'node:test';

import { button, checkAppearance, dialog, field, link, row, see } from './support/page.js';
import { standaloneFixture } from './support/standalone.js';
import { eventually } from './support/wait.js';

const fixture = standaloneFixture(() => ({
  plugins: [{ name: 'censor', settings: { max_warnings: 7, undocumented: 'kept' } }],
}));

test('successive plugin changes are all saved and take effect after the offered restart', async (t) => {
  const page = await fixture.open(t, '/plugins');
  await checkAppearance(page, 'plugins');
  for (const name of ['login', 'headshotcounter', 'pingwatch', 'countryfilter']) {
    const card = page.getByRole('listitem').filter({ has: page.getByText(name, { exact: true }) });
    await see(card, /^(Has no effect|Protects nothing)/);
  }
  await page.getByRole('listitem').filter({ hasText: 'spawnkill' }).getByRole('switch').click();
  const count = await page.getByRole('switch').count();
  await see(page, `${count - 1} of ${count} enabled`);

  await page.goto('/plugins/list/censor');
  await page.getByLabel(/bad words/i).fill('darn\n\nheck');
  await checkAppearance(page, 'plugins censor');
  await button(page, 'Save').click();
  await see(page, 'settings were saved');

  await page.goto('/plugins/list/vpncheck');
  await page.getByLabel(/ranges/i).fill('10.0.0.0-10.0.0.9\n\n\n\n10.0.1.0-10.0.1.9');
  await button(page, 'Save').click();
  await see(page, 'settings were saved');

  await page.goto('/plugins/list/scheduler');
  await button(page, 'Add to Tasks').click();
  await field(page, 'Tasks 1: Event').selectOption('EVT_GAME_MAP_CHANGE');
  await field(page, 'Tasks 1: Action type').selectOption('rcon');
  await field(page, 'Tasks 1: Command or text').fill('bigtext scheduled');
  await checkAppearance(page, 'plugins scheduler');
  await button(page, 'Save').click();
  await see(page, 'settings were saved');

  await button(page, 'Restart now').click();
  await Promise.all([page.waitForEvent('load'), button(dialog(page), 'Restart').click()]);
  const { config } = await fixture.bot.api('GET', '/config');
  const entry = (name) => config.plugins.find((plugin) => plugin.name === name);
  assert.equal(entry('spawnkill').enabled, false);
  assert.deepEqual(entry('censor').settings, {
    bad_words: ['darn', 'heck'],
    max_warnings: 7,
    undocumented: 'kept',
  });
  await field(page, 'Tasks 1: Event').waitFor();
  assert.equal(await button(page, 'Restart now').count(), 0);
  assert.deepEqual(entry('scheduler').settings.tasks, [
    {
      event_trigger: 'EVT_GAME_MAP_CHANGE',
      action_type: 'rcon',
      action_value: 'bigtext scheduled',
    },
  ]);
});

test('two browsers keep each other’s plugin changes and store none of them', async (t) => {
  const first = await fixture.open(t, '/plugins/list/discord');
  const second = await fixture.open(t, '/plugins/list/firstkill');
  await second.getByRole('switch').waitFor();

  await first
    .getByLabel(/webhook/i)
    .first()
    .fill('http://127.0.0.1:1/secret-hook');
  await button(first, 'Save').click();
  await see(first, 'settings were saved');
  await second.getByRole('switch').click();
  await see(second, 'Saved settings need a restart.');

  for (const page of [first, second]) await page.goto('/plugins/list/vpncheck');
  await field(second, 'Kick reason').fill('No proxies');
  await field(first, 'Blocked IP ranges').fill('10.9.0.0-10.9.0.9');
  for (const page of [first, second]) {
    await button(page, 'Save').click();
    await see(page, 'settings were saved');
  }

  const { saved } = await fixture.bot.api('GET', '/config');
  const entry = (wanted) => saved.plugins.find(({ name }) => name === wanted);
  assert.equal(entry('firstkill').enabled, false);
  assert.deepEqual(entry('vpncheck').settings, {
    blocked_ranges: ['10.9.0.0-10.9.0.9'],
    kick_reason: 'No proxies',
  });
  assert.match(fixture.bot.configText(), /secret-hook/);
  assert.doesNotMatch(await first.evaluate(() => JSON.stringify(localStorage)), /secret-hook/);
});

test('no plugin change replaces a file that has an error', async (t) => {
  const { bot } = fixture;
  const text = bot.configText();
  t.after(() => writeFileSync(bot.configPath, text));
  const withError = text.replace('[[plugins]]', '[[plugins]]\nenabled = "no"\n[[plugins]]');
  writeFileSync(bot.configPath, withError);
  const page = await fixture.open(t, '/plugins/list/firstkill');
  await page.getByRole('switch').click();
  await see(page.getByRole('alert'), 'The configuration file has an error');
  assert.equal(bot.configText(), withError);
});

test('the form of every plugin accepts its own defaults', async (t) => {
  const { plugins } = await fixture.bot.api('GET', '/plugins/catalog');
  const page = await fixture.open(t, '/plugins');
  for (const { label, schema } of plugins.filter((plugin) => plugin.schema.fields.length > 0)) {
    await link(page, `Settings of ${label}`).click();
    for (const setting of schema.fields) await see(page.locator('form'), setting.label);
    assert.ok(await page.locator('form').evaluate((form) => form.checkValidity()), label);
    if (label === 'Administration') await checkAppearance(page, 'plugins admin');
    await link(page, 'All plugins').click();
  }
});

test('the command reference is searchable', async (t) => {
  const page = await fixture.open(t, '/plugins/commands');
  await checkAppearance(page, 'plugins commands');
  await see(row(page, '!ban <'), 'Full Admin');
  await page.getByRole('searchbox').fill('tempban');
  await eventually(async () => (await row(page, '!').count()) === 1);
  await see(row(page, '!tempban'), 'Temporarily ban a player');
});
