import assert from 'node:assert/strict';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';

import { Game } from './support/game.js';
import { button, checkAppearance, dialog, field, fill, link, row, see } from './support/page.js';
import { freePort } from './support/quorvane.js';
import { standaloneFixture } from './support/standalone.js';
import { eventually } from './support/wait.js';

const fixture = standaloneFixture();

function isOnScreen(element) {
  const { x, y, width, height } = element.getBoundingClientRect();
  return element.contains(document.elementFromPoint(x + width / 2, y + height / 2));
}

test('only changed settings are sent, and they are shown until the restart', async (t) => {
  const page = await fixture.open(t, '/settings/server');
  await button(page, 'Check').click();
  await page.locator('.notice.tone-success').waitFor();
  await field(page, 'Log interval (seconds)').fill('0.5');
  const [request] = await Promise.all([
    page.waitForRequest((each) => each.method() === 'PUT'),
    button(page, 'Save').click(),
  ]);
  assert.deepEqual(request.postDataJSON(), { server: { delay: 0.5 } });
  await see(page, 'Saved settings need a restart.');
  await page.getByText('Unsaved changes').waitFor({ state: 'detached' });
  assert.match(fixture.bot.configText(), /delay = 0\.5/);
  assert.ok(fixture.bot.configText().includes(fixture.game.password));

  await page.reload();
  assert.equal(await field(page, 'Log interval (seconds)').inputValue(), '0.5');
  await checkAppearance(page, 'settings server');
  for (const tab of ['General', 'Web', 'Map repository', 'Updates']) {
    await link(page, tab).click();
    await checkAppearance(page, `settings ${tab}`);
  }
});

test('a setting that would break the next start is refused with its key', async (t) => {
  const before = fixture.bot.configText();
  for (const [tab, label, value, key] of [
    ['server', 'Address', '127.0.0.1:27960', 'server.public_ip'],
    ['general', 'Database', 'quorvane.db', 'quorvane.database'],
    ['web', 'Listen address', 'localhost', 'web.bind_address'],
  ]) {
    const page = await fixture.open(t, `/settings/${tab}`);
    await page.setViewportSize({ width: 390, height: 600 });
    await field(page, label).fill(value);
    await field(page, label).press('Enter');
    await see(page.getByRole('alert'), key);
    await eventually(() => page.getByRole('alert').evaluate(isOnScreen));
    assert.equal(await field(page, label).inputValue(), value);
    await checkAppearance(page, `settings refused ${tab}`);
  }
  assert.equal(fixture.bot.configText(), before);
});

test('an unset RCON password is shown as empty', async (t) => {
  const save = (rcon_password) => fixture.bot.api('PUT', '/config', { server: { rcon_password } });
  await save('');
  const page = await fixture.open(t, '/settings/server');
  const shown = await field(page, 'RCON password').inputValue();
  await save(fixture.game.password);
  assert.equal(shown, '');
});

test('a server.cfg is opened, fixed and saved with its comments and line ends', async (t) => {
  const path = join(fixture.game.directory, 'server.cfg');
  writeFileSync(
    path,
    '// My server\r\nSeta\tG_LogSync  0 // "0" buffers\r\nset g_log "games.log"\r\nmap ut4_casa',
  );
  const page = await fixture.open(t, '/settings/server');
  await field(page, 'server.cfg').fill(join(fixture.game.directory, 'unknown.cfg'));
  await button(page, 'Browse').click();
  await checkAppearance(page, 'settings file browser');
  await dialog(page).getByRole('button', { name: 'server.cfg' }).click();
  await button(page, 'Save').click();
  await see(page, 'The settings were saved.');

  await link(page, 'server.cfg').click();
  await checkAppearance(page, 'settings server.cfg');
  await button(page, 'Fix g_logsync').click();
  await button(page, 'Fix sv_strictAuth').click();
  await button(page, 'Save').click();
  await see(row(page, 'g_logsync'), /^OK$/);
  assert.equal(
    readFileSync(path, 'utf8'),
    'set sv_strictAuth "1"\r\n' +
      '// My server\r\nSeta\tG_LogSync  "1" // "0" buffers\r\nset g_log "games.log"\r\nmap ut4_casa',
  );
});

test('a move to MySQL shows why it failed, or what the next restart does', async (t) => {
  const page = await fixture.open(t, '/settings/general');
  await button(page, 'Move to MySQL').click();
  await fill(dialog(page), { Host: '127.0.0.1', Port: '1', User: 'bot', Password: 'secret' });
  await button(page, 'Copy the data').click();
  await see(dialog(page).getByRole('alert'), /connect/i);
  assert.equal(await field(dialog(page), 'User').inputValue(), 'bot');
  await checkAppearance(page, 'settings move to MySQL');

  // The answer to a successful move is lost.
  const { database } = (await fixture.bot.api('GET', '/config')).saved.quorvane;
  const use = (database) => fixture.bot.api('PUT', '/config', { quorvane: { database } });
  await page.route('**/migrate-to-mysql', async (route) => {
    await use(`${database}.new`);
    await route.abort();
  });
  await button(page, 'Copy the data').click();
  await see(page, 'The next restart switches to another database.');
  await use(database);
});

test('a failed update check shows the reason', async (t) => {
  const page = await fixture.open(t, '/settings/updates');
  await see(page, (await fixture.bot.api('GET', '/version')).build_hash);
  await button(page, 'Check for updates').click();
  await see(page.getByRole('alert'), 'Update check failed');
});

test('once its RCON port is cleared, a bot kicks on whatever game server it is moved to', async (t) => {
  const next = await Game.start();
  t.after(() => next.stop());
  const page = await fixture.open(t, '/settings/server');
  for (const values of [
    { 'RCON port': '1' },
    { 'RCON port': '' },
    { Port: `${next.port}`, 'RCON password': next.password, 'Game log': next.log },
  ]) {
    await fill(page, values);
    await button(page, 'Save').click();
    await page.getByText('Unsaved changes').waitFor({ state: 'detached' });
  }
  await button(page, 'Restart now').click();
  await Promise.all([page.waitForEvent('load'), button(dialog(page), 'Restart').click()]);

  next.play('join 3 red Rico');
  await link(page, 'Live').click();
  await button(page, 'Manage Rico').click();
  await button(page, 'Kick').click();
  await next.received(/(client)?kick 3/);
});

test('the restart after a changed port names the new address', async (t) => {
  const port = await freePort();
  const page = await fixture.open(t, '/settings/web');
  await field(page, 'Port').fill(`${port}`);
  await button(page, 'Save').click();
  await button(page, 'Restart now').click();
  await checkAppearance(page, 'settings restart with a new port');
  await button(dialog(page), 'Restart').click();
  await eventually(() => fetch(`http://127.0.0.1:${port}`));
  await link(page, `http://127.0.0.1:${port}`).click();
  await see(page, 'Sign in to Quorvane');
});
