import assert from 'node:assert/strict';
import { test } from 'node:test';

import { button, checkAppearance, dialog, field, fill, link, phone, see } from './support/page.js';
import { admin } from './support/quorvane.js';
import { standaloneFixture } from './support/standalone.js';

const fixture = standaloneFixture();
const serverName = 'Quorvane test server';

async function signIn(page, password = admin.password) {
  await fill(page, { 'User name': admin.username, Password: password });
  await page.keyboard.press('Enter');
}

test('only the right password signs in, and the session survives a reload', async (t) => {
  const page = await fixture.open(t, '/', { session: null });
  await signIn(page, 'wrong');
  await see(page.getByRole('alert'), 'Invalid username or password');
  await checkAppearance(page, 'sign-in');
  await signIn(page);
  await see(page, serverName);
  await page.reload();
  await see(page, serverName);
  await button(page, 'Sign out').click();
  await page.reload();
  await field(page, 'Password').waitFor();
});

test('after an expired session, signing in again starts the pages and their live feed', async (t) => {
  const page = await fixture.open(t, '/live', {
    session: { ...fixture.bot.session, token: 'old' },
  });
  const otherTab = await page.context().newPage();
  await otherTab.goto('/settings/server');
  await see(page, 'Your sign-in has expired.');
  await see(otherTab, 'Your sign-in had expired.');
  await signIn(page);
  await field(otherTab, 'Address').waitFor();
  await see(page, serverName);
  await page.locator('[data-feed=open]').waitFor();
});

test('an expired session keeps the input for the same user only', async (t) => {
  const viewer = { username: 'vera', password: 'vera-password', role: 'viewer' };
  await fixture.bot.api('POST', '/users', viewer);
  const page = await fixture.open(t, '/settings/server');
  const address = field(page, 'Address');
  const stored = await address.inputValue();
  await address.fill('192.0.2.1');
  const saveWithExpiredSession = async () => {
    await button(page, 'Save').evaluate((save) => {
      const key = 'quorvane.session';
      const session = { ...JSON.parse(localStorage.getItem(key)), token: 'old' };
      localStorage.setItem(key, JSON.stringify(session));
      dispatchEvent(new StorageEvent('storage', { key })); // as from another tab
      save.click();
    });
    await see(dialog(page), 'Your sign-in has expired.');
  };

  await saveWithExpiredSession();
  await checkAppearance(page, 'sign-in expired');
  await address.focus();
  assert.equal(await address.evaluate((input) => input === document.activeElement), false);
  await field(dialog(page), 'Password').fill(admin.password);
  await page.keyboard.press('Enter');
  await dialog(page).waitFor({ state: 'detached' });
  assert.equal(await address.inputValue(), '192.0.2.1');
  await address.fill(stored);
  await field(page, 'Log interval (seconds)').fill('0.5');
  await button(page, 'Save').click();
  await see(page, 'The settings were saved.');

  await address.fill('192.0.2.1');
  await saveWithExpiredSession();
  await fill(dialog(page), { 'User name': viewer.username, Password: viewer.password });
  await page.keyboard.press('Enter');
  await see(page.getByRole('banner'), viewer.username);
  await address.waitFor({ state: 'detached' });
});

test('the first page loads at most 150 KB of compressed script', async (t) => {
  const page = await fixture.open(t, '/');
  await see(page, serverName);
  const sizes = await page.evaluate(() =>
    performance
      .getEntriesByType('resource')
      .filter(({ name }) => name.endsWith('.js'))
      .map(({ encodedBodySize }) => encodedBodySize),
  );
  const total = sizes.reduce((sum, size) => sum + size);
  t.diagnostic(`${total} bytes in ${sizes.length} files`);
  assert.ok(total > 0 && total <= 150_000, `${total} bytes`);
});

test('the content security policy blocks an injected script', async (t) => {
  const page = await fixture.open(t, '/');
  await page.evaluate(() => {
    const script = document.createElement('script');
    script.textContent = 'window.injected = true';
    document.body.append(script);
  });
  assert.equal(await page.evaluate(() => window.injected), undefined);
});

test('a phone navigates through the menu', async (t) => {
  const page = await fixture.open(t, '/', { viewport: phone });
  await button(page, 'Menu').click();
  await link(page, 'Console').click();
  await see(page, 'Remote console');
  assert.equal(await link(page, 'Players').isVisible(), false);
});

test('links and the back button ask before they discard changes', async (t) => {
  const page = await fixture.open(t, '/console');
  await link(page, 'Settings').click();
  await field(page, 'Address').fill('192.0.2.1');
  await see(page, 'Unsaved changes');

  for (const leave of [
    () => link(page, 'Live').click(),
    () => page.evaluate(() => history.back()),
  ]) {
    await Promise.all([
      page.waitForEvent('dialog').then((question) => question.dismiss()),
      leave(),
    ]);
    await page.waitForURL('**/settings/server');
    assert.equal(await field(page, 'Address').inputValue(), '192.0.2.1');
  }
  page.once('dialog', (question) => question.accept());
  await link(page, 'Live').click();
  await see(page, serverName);
});

test('every form of an API failure is shown with its message', async (t) => {
  const page = await fixture.open(t, '/console');
  const failures = {
    'plain text': { status: 422, contentType: 'text/plain', body: 'plain text' },
    'error key': { status: 500, json: { error: 'error key' } },
    'error with status 200': { json: { error: 'error with status 200' } },
    'not ok': { json: { ok: false, message: 'not ok' } },
    'from the bot': { json: { response_type: 'Error', data: { message: 'from the bot' } } },
    'It may still be running': { status: 504, contentType: 'text/html', body: '<h1>Proxy</h1>' },
  };
  for (const [message, response] of Object.entries(failures)) {
    await page.route('**/server/rcon', (route) => route.fulfill(response), { times: 1 });
    await field(page, 'Command').fill('status');
    await page.keyboard.press('Enter');
    await see(page.getByRole('log').locator('.error'), message);
  }
});
