import assert from 'node:assert/strict';
import { test } from 'node:test';

import { button, checkAppearance, field, see } from './support/page.js';
import { seeRefusals } from './support/refusals.js';
import { standaloneFixture } from './support/standalone.js';

const fixture = standaloneFixture();

test('a command shows its reply and can be recalled', async (t) => {
  await fixture.join(2, 'red', 'Rico');
  const page = await fixture.open(t, '/console');
  await field(page, 'Command').fill('status');
  await page.keyboard.press('Enter');
  await see(page.getByRole('log'), /map: ut4_casa[^]*Rico/);
  await page.keyboard.press('ArrowUp');
  assert.equal(await field(page, 'Command').inputValue(), 'status');
  await checkAppearance(page, 'console');
});

test('a variable is read and set', async (t) => {
  const page = await fixture.open(t, '/console');
  await field(page, 'Variable').fill('sv_hostname');
  await button(page, 'Read').click();
  const value = field(page, 'Value of sv_hostname');
  assert.match(await value.inputValue(), /test server/);
  await value.fill('Night shift');
  await button(page, 'Set').click();
  await fixture.game.received('set sv_hostname "Night shift"');
  await page.reload();
  assert.equal(await value.inputValue(), 'Night shift');
});

test("the game server's refusals are shown as errors", async (t) => {
  await seeRefusals(await fixture.open(t, '/console'), '');
});
