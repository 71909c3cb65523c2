import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { after, before, test } from 'node:test';

import { openBrowser } from './support/browser.js';
import { releaseBuild } from './support/game.js';
import { checkAppearance, fill, link, openPage, see } from './support/page.js';
import { eventually } from './support/wait.js';

// Pages of a master, each with a text that only the demo's data or its bots can provide.
const pages = {
  '/servers': '2 of 2 online',
  '/servers/1/live': /\d+ of 16 players/,
  '/servers/1/history/chat': 'Marlow',
  '/servers/1/maps/installed': 'ut4_turnpike',
  '/servers/1/maps/cycle': 'ut4_abbey',
  '/servers/1/plugins': 'Language filter',
  '/servers/1/users/known': 'FreshStart',
  '/servers/1/settings/server-cfg': 'RCON password is set',
  '/servers/1/settings/bot': 'Manifest check failed',
  '/hubs/1/host?range=24h': 'peak',
  '/player-groups/1': 'Marlow',
  '/players?q=Tinker': '203.0.113.5',
  '/bug-reports': 'sniper rifle',
  '/settings/map-repository': 'Refresh interval (hours)',
};

let demo;
let browser;
let output = '';

before(async () => {
  demo = spawn(process.env.QV_DEMO ?? releaseBuild('demo'), ['--fleet'], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  demo.stdout.setEncoding('utf8').on('data', (text) => (output += text));
  browser = await openBrowser();
});

after(async () => {
  await browser?.close();
  if (demo.kill()) await once(demo, 'exit');
});

test('the fleet demo prints a working sign-in and fills the pages of a master', async (t) => {
  const [, url, password] = await eventually(
    () => output.match(/Web interface: (\S+)\s+User: admin +Password: (\S+)\n/),
    () => `the sign-in in:\n${output}`,
  );
  const page = await openPage(t, browser, url);
  await fill(page, { 'User name': 'admin', Password: password });
  await page.keyboard.press('Enter');
  await link(page, 'Night Owls').waitFor();

  for (const [path, text] of Object.entries(pages)) {
    await page.goto(path);
    await see(page, text);
    await checkAppearance(page, `demo ${path}`);
  }
});
