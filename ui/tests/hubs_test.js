import assert from 'node:assert/strict';
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';

import { fleetFixture, writeIn } from './support/fleet.js';
import { button, checkAppearance, dialog, field, link, loseAnswer, see } from './support/page.js';
import { eventually } from './support/wait.js';

const fixture = fleetFixture();

test('the key in the install command pairs a hub until it is revoked', async (t) => {
  const page = await fixture.open(t, '/hubs');
  await link(page, 'Add hub').click();
  await field(page, 'Name').fill("Rico's host");
  await button(page, 'Create install command').click();
  const command = await field(page, 'Install command').locator('pre').textContent();
  const token = await field(page, 'Quick-connect key').locator('pre').textContent();
  assert.equal(
    command,
    'curl -fsSL http://127.0.0.1:1/install-qv.sh | sudo bash -s -- ' +
      `hub --master ${fixture.master.url} --name 'Rico'\\''s host'`,
  );

  await fixture.addHub('Frankfurt', token);
  await see(page, 'has been paired');
  await checkAppearance(page, 'quick-connect');
  await button(page, 'Revoke key').click();
  await see(page, 'No key is valid');
  await assert.rejects(fixture.addHub('Too late', token), /403/);

  await link(page, 'Frankfurt').click();
  await page.getByRole('figure').filter({ hasText: 'Memory' }).locator('canvas').waitFor();
  await checkAppearance(page, 'hub host');
});

test('a bot and its game server are installed on a hub, stopped and removed', async (t) => {
  const hub = await fixture.addHub('Helsinki');
  const config = join(hub.directory, 'clients/night-shift/qv.toml');
  // Existing game files are not downloaded again.
  writeIn(hub, 'games/night-shift/Quake3-UrT-Ded.x86_64', '', 0o755);
  const serverCfg = writeIn(hub, 'games/night-shift/q3ut4/server.cfg', '');
  const page = await fixture.open(t, `/hubs/${hub.id}/bots`);
  await button(page, 'Install a server').click();
  await field(page, 'Name').fill('Night Shift!');
  await checkAppearance(page, 'hub install');
  await field(page, 'Public address').fill('127.0.0.1');
  await field(page, 'Run the game server as a service').uncheck();
  await button(page, 'Check port').click();
  await see(page, /UDP port \d+ is/);
  await button(dialog(page), 'Install').click();
  await see(page, 'Installation of Night Shift!');
  await page.reload();
  await link(page, 'Open the server').waitFor();
  assert.ok(existsSync(config));
  assert.match(readFileSync(serverCfg, 'utf8'), /sv_hostname +"Night Shift!"/);
  await button(page, 'Manage Night Shift!').waitFor();
  await checkAppearance(page, 'hub bots');

  await button(page, 'Manage Night Shift!').click();
  await checkAppearance(page, 'hub manage bot');
  await button(page, 'Stop').click();
  await hub.ranWithSudo('systemctl stop qv-client@night-shift.service');

  fixture.master.sql(`INSERT INTO servers (name, address, port, hub_id, slug)
    VALUES ('Failed attempt', '', 0, ${hub.id}, 'night-shift')`);
  await page.reload();
  await button(page, 'Manage Failed attempt').click();
  await button(page, 'Remove bot and game server').click();
  await field(page, 'Type “Failed attempt” to confirm').fill('Failed attempt');
  await checkAppearance(page, 'hub bot removal');
  await button(dialog(page), 'Remove').click();
  await see(page, 'Nothing was uninstalled');

  fixture.master.sql(`INSERT INTO servers (id, name, address, port, hub_id, slug)
    VALUES (900, 'Unused', '', 0, ${hub.id}, 'night-shift')`);
  await page.goto('/servers/900/settings/bot');
  await button(page, 'Remove server').click();
  await field(page, 'Type “Unused” to confirm').fill('Unused');
  await button(dialog(page), 'Remove server').click();
  await see(page, 'The server’s record was deleted.');
  await page.goto(`/hubs/${hub.id}/bots`);
  assert.ok(existsSync(config) && existsSync(serverCfg));

  writeIn(hub, 'sudo.refused', 'daemon-reload');
  await button(page, 'Manage Night Shift!').click();
  await button(page, 'Remove bot and game server').click();
  await field(page, 'Type “Night Shift!” to confirm').fill('Night Shift!');
  await button(dialog(page), 'Remove').click();
  await see(page, /completed with errors: daemon-reload failed[^{;]*$/);
  await checkAppearance(page, 'hub failed removal');

  writeIn(hub, 'sudo.refused', '');
  await button(page, 'Manage Night Shift!').click();
  await button(page, 'Remove bot and game server').click();
  await page.keyboard.type('Night Shift!');
  assert.equal(await field(page, 'Type “Night Shift!” to confirm').inputValue(), 'Night Shift!');
  await field(page, 'Also delete the bot’s database').check();
  await button(dialog(page), 'Remove').click();
  await see(page, 'No bots are listed for this hub');
  assert.ok(!existsSync(config) && !existsSync(serverCfg));
});

test('an installation whose answer was lost is not repeated under another name', async (t) => {
  const hub = await fixture.addHub('Madrid');
  const page = await fixture.open(t, `/hubs/${hub.id}/bots`);
  await page.route('**/clients', loseAnswer, { times: 1 });
  await button(page, 'Install a server').click();
  await field(page, 'Name').fill('Twin');
  await field(page, 'Install a game server with the bot').uncheck();
  await button(dialog(page), 'Install').click();
  await see(dialog(page).getByRole('alert'), 'does not answer');
  await link(page, 'Twin').waitFor();
  await button(dialog(page), 'Install').click();
  await see(dialog(page).getByRole('alert'), 'Twin is in the list by now.');
});

test('a failed update check and a failed reconfiguration are shown as errors', async (t) => {
  const hub = await fixture.addHub('Lisbon');
  fixture.master.sql(`INSERT INTO servers (name, address, port, hub_id, slug)
    VALUES ('Ghost', '192.0.2.1', 27960, ${hub.id}, 'ghost')`);
  const page = await fixture.open(t, `/hubs/${hub.id}/settings`);
  await checkAppearance(page, 'hub settings');
  await button(page, 'Update now').click();
  await button(dialog(page), 'Update').click();
  await see(dialog(page).getByRole('alert'), 'update check failed');

  await page.goto(`/hubs/${hub.id}/bots`);
  await button(page, 'Manage Ghost').click();
  await button(page, 'Reconfigure').click();
  await field(page, 'Extra arguments').fill('+set  sv_pure 0');
  await checkAppearance(page, 'hub reconfigure');
  await button(page, 'Apply and restart').click();
  await see(page.getByRole('alert'), 'No UrT dedicated binary');
});

test('a hub is offline when it is silent, whatever the clock of the browser says', async (t) => {
  const hub = await fixture.addHub('Oslo');
  const page = await fixture.open(t, `/hubs/${hub.id}/bots`);
  await page.clock.setSystemTime(Date.now() + 3_600_000);
  await page.reload();
  await see(page, /^Online$/);

  await hub.stop();
  fixture.master.sql(`UPDATE hubs SET last_seen = datetime('now', '-2 minutes')`);
  await see(page, 'The hub was last seen');
  assert.equal(await button(page, 'Install a server').isDisabled(), true);
  await page.goto('/hubs');
  await see(page, 'Offline');
  await checkAppearance(page, 'hubs');
});

test('removing a hub makes it uninstall itself', async (t) => {
  const hub = await fixture.addHub('Vienna');
  // The hub comes back as a new entry, without a record of the bot on its host.
  hub.child.kill('SIGKILL');
  writeIn(hub, 'clients/night-shift/qv.toml', '');
  fixture.master.sql(`DELETE FROM hubs WHERE id = ${hub.id}`);
  hub.launch('hub');
  const { id } = await eventually(async () => {
    const hubs = await fixture.master.api('GET', '/hubs');
    return hubs.find(({ name }) => name === 'Vienna');
  });

  const page = await fixture.open(t, `/hubs/${id}/settings`);
  await button(page, 'Remove hub').click();
  await see(dialog(page), 'the hub, 1 bot and all game servers');
  await checkAppearance(page, 'hub removal');
  await field(page, 'Type “Vienna” to confirm').fill('Vienna');
  await button(dialog(page), 'Remove hub').click();
  await page.waitForURL('**/hubs');
  await see(page, 'the hub was told to uninstall itself');
  await hub.ranWithSudo('-n systemd-run');
  await assert.rejects(fixture.master.api('GET', `/hubs/${id}`), /404/);
});
