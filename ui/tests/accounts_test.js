import assert from 'node:assert/strict';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';

import {
  button,
  checkAppearance,
  dialog,
  field,
  fill,
  link,
  loseAnswer,
  openPage,
  row,
  see,
} from './support/page.js';
import { Quorvane } from './support/quorvane.js';
import { standaloneFixture } from './support/standalone.js';
import { eventually } from './support/wait.js';

const fixture = standaloneFixture();

const signIn = (username, password) =>
  fixture.bot.api('POST', '/auth/login', { username, password });

test('a user is added, promoted and deleted', async (t) => {
  const page = await fixture.open(t, '/accounts');
  await button(page, 'Add user').click();
  await fill(page, { 'User name': 'dana', Password: 'first-password' });
  await button(dialog(page), 'Add user').click();
  await see(row(page, 'dana'), 'Viewer');
  await checkAppearance(page, 'accounts users');

  await button(page, 'Add user').click();
  await fill(page, { 'User name': 'dana', Password: 'other-password' });
  await button(dialog(page), 'Add user').click();
  await see(dialog(page), 'another account already has this name');
  await checkAppearance(page, 'accounts duplicate name');
  page.once('dialog', (question) => question.accept());
  await button(dialog(page), 'Cancel').click();

  await button(page, 'Edit dana').click();
  await field(page, 'Role').selectOption({ label: 'Administrator' });
  await button(page, 'Save').click();
  await see(row(page, 'dana'), 'Administrator');
  assert.equal((await signIn('dana', 'first-password')).user.role, 'admin');

  await button(page, 'Delete dana').click();
  await button(dialog(page), 'Delete').click();
  await row(page, 'dana').waitFor({ state: 'detached' });
  await assert.rejects(signIn('dana', 'first-password'), /401/);
});

test('a dismissed administrator has no rights again when another browser sets his password', async (t) => {
  await fixture.bot.api('POST', '/users', { username: 'eve', password: 'password', role: 'admin' });
  const [first, second] = [await fixture.open(t, '/accounts'), await fixture.open(t, '/accounts')];
  for (const page of [first, second]) await button(page, 'Edit eve').click();
  await field(first, 'Role').selectOption({ label: 'Viewer' });
  await button(first, 'Save').click();
  await see(row(first, 'eve'), 'Viewer');
  await field(second, 'New password').fill('new-password');
  await button(second, 'Save').click();
  await see(second, 'The user was saved.');
  assert.equal((await signIn('eve', 'new-password')).user.role, 'viewer');

  await button(second, 'Edit eve').click();
  await button(second, 'Save').click();
  await see(second, 'Nothing has changed.');
});

test('a role can be taken back after a lost answer, but not another browser’s', async (t) => {
  const account = { username: 'bob', password: 'password', role: 'viewer' };
  const { id } = await fixture.bot.api('POST', '/users', account);
  const page = await fixture.open(t, '/accounts');
  const save = async (label) => {
    await field(page, 'Role').selectOption({ label });
    await button(page, 'Save').click();
  };
  const proxyError = { status: 504, contentType: 'text/html', body: '<h1>Proxy</h1>' };
  for (const [answer, error, message, role] of [
    [null, 'does not answer', 'The user was saved.', 'viewer'],
    [proxyError, 'timed out', 'The user was saved.', 'viewer'],
    [{ status: 400, body: 'refused' }, 'refused', 'Nothing has changed.', 'admin'],
  ]) {
    const respond = async (route) => {
      await fixture.bot.api('PUT', `/users/${id}`, { role: 'admin' });
      await (answer ? route.fulfill(answer) : route.abort());
    };
    await page.route(`**/users/${id}`, respond, { times: 1 });
    await button(page, 'Edit bob').click();
    await save('Administrator');
    await see(dialog(page).getByRole('alert'), error);
    await save('Viewer');
    await dialog(page).waitFor({ state: 'detached' });
    await see(page, message);
    assert.equal((await signIn('bob', 'password')).user.role, role);
  }
});

test('a viewer keeps a note and changes their password', async (t) => {
  await fixture.bot.api('POST', '/users', {
    username: 'vic',
    password: 'old-password',
    role: 'viewer',
  });
  const page = await fixture.open(t, '/accounts', { session: await signIn('vic', 'old-password') });
  await field(page, 'Note').fill('Watch slot 4');
  await button(page, 'Save note').click();
  await see(page, 'Your note was saved.');
  await page.reload();
  assert.equal(await field(page, 'Note').inputValue(), 'Watch slot 4');

  await fill(page, {
    'Current password': 'wrong',
    'New password': 'new-password',
    'Repeat the new password': 'new-password',
  });
  await button(page, 'Change password').click();
  await see(page.getByRole('alert'), /password/i); // and the session is still valid
  await checkAppearance(page, 'accounts own');
  await field(page, 'Current password').fill('old-password');
  await button(page, 'Change password').click();
  await see(page, 'Your password was changed.');
  await signIn('vic', 'new-password');
});

test('no page that a viewer can reach makes a request that is refused', async (t) => {
  await fixture.join(1, 'red', 'Rico');
  await fixture.bot.api('POST', '/users', {
    username: 'val',
    password: 'password',
    role: 'viewer',
  });
  const page = await fixture.open(t, '/accounts', { session: await signIn('val', 'password') });
  const refused = [];
  page.on('response', (response) => response.status() === 403 && refused.push(response.url()));

  await link(page, 'Live').waitFor();
  const areas = await page
    .getByRole('navigation', { name: 'Main' })
    .getByRole('link')
    .allInnerTexts();
  assert.ok(!areas.includes('Settings'));
  const loaded = () =>
    page.waitForFunction(() => document.querySelector('h1') && !document.querySelector('.loading'));
  for (const area of areas) {
    await link(page.getByRole('banner'), area).click();
    await loaded();
    for (const tab of await page.locator('nav.tabs a').all()) {
      await tab.click();
      await loaded();
    }
  }
  assert.deepEqual(refused, []);
  await link(page, 'Live').click();
  await row(page, 'Rico').waitFor();
  assert.equal(await button(page, 'Manage Rico').count(), 0);
});

test('without an account, the set-up creates one and reads the server.cfg', async (t) => {
  const bot = new Quorvane();
  t.after(() => bot.stop());
  await bot.start();
  bot.sql('DELETE FROM admin_users'); // the first start creates one
  bot.sql('ALTER TABLE admin_users RENAME TO unreadable');
  mkdirSync(join(bot.directory, 'q3ut4'));
  writeFileSync(
    join(bot.directory, 'q3ut4/server.cfg'),
    'set rconPassword "from-the-file"\nset net_port 27999\n',
  );
  writeFileSync(join(bot.directory, 'q3ut4/other.cfg'), 'set rconPassword "other"\n');

  const page = await openPage(t, fixture.browser, bot.url);
  await see(page.getByRole('alert'), 'The database does not answer');
  await checkAppearance(page, 'unreadable accounts');
  bot.sql('ALTER TABLE unreadable RENAME TO admin_users');
  await fill(page, {
    'User name': 'owner',
    'New password': 'owner-password',
    'Repeat the new password': 'owner-password',
  });
  await button(page, 'Browse').click();
  await button(page, 'q3ut4').click();
  await dialog(page).getByRole('button', { name: 'server.cfg' }).click();
  await button(page, 'Read').click();
  await row(page, 'g_logsync').waitFor();
  for (const [name, port] of [
    ['other.cfg', ''],
    ['server.cfg', '27999'],
  ]) {
    await field(page, 'server.cfg').fill(join(bot.directory, 'q3ut4', name));
    await button(page, 'Read').click();
    await eventually(async () => (await field(page, 'Port').inputValue()) === port);
  }
  await field(page, 'Address').fill('127.0.0.1:27999');
  await button(page, 'Finish set-up').click();
  await see(page.getByRole('alert'), 'server.public_ip');
  await checkAppearance(page, 'set-up');
  await field(page, 'Address').fill('127.0.0.1 ');
  await page.route('**/setup/complete', loseAnswer);
  await button(page, 'Finish set-up').click();
  await see(page.getByRole('banner'), 'owner');
  assert.equal(await page.getByText('Quorvane does not answer').count(), 0);
  await button(page, 'Restart now').waitFor();
  assert.match(bot.configText(), /from-the-file/);
  assert.match(bot.configText(), /27999/);
});
