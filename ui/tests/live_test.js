import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';

import { openBrowser } from './browser.js';
import { Game } from './game.js';
import { Line } from './line.js';

let game;
let line;
let browser;
let signedIn; // what a browser keeps of a sign-in
let page;

before(async () => {
  [game, browser] = await Promise.all([Game.start(), openBrowser()]);
  line = new Line(new URL(game.url));
  await line.open();
  await openPage();
  await signIn();
  await see(serverName());
  signedIn = await page.context().storageState();
});
after(async () => {
  await browser?.close();
  line?.cut();
  await game?.stop();
});

async function openPage(storageState) {
  await page?.context().close();
  page = await browser.newPage({ storageState });
  page.setDefaultTimeout(20_000);
  await page.goto(line.url.href);
}

// The live view, up to date from here on.
async function openLiveView() {
  await openPage(signedIn);
  await see(serverName());
}

const see = (locator) => locator.waitFor();
const serverName = () => page.getByRole('heading', { name: 'Quorvane test server' });
const chat = () => page.getByRole('log', { name: 'Chat' });
const events = () => page.getByRole('log', { name: 'Events' });
const player = (name) => page.getByRole('row', { name });

async function signIn(password = game.password) {
  await page.getByLabel('User name').fill(game.user);
  await page.getByLabel('Password').fill(password);
  await page.keyboard.press('Enter');
}

test('only the right password signs in, and it lasts', async () => {
  await openPage();
  await signIn('wrong');
  await see(page.getByRole('alert').getByText('Invalid username or password'));
  await signIn();
  await see(serverName());
  await page.reload();
  await see(serverName());
  await page.getByRole('button', { name: 'Sign out' }).click();
  await page.reload();
  await see(page.getByLabel('Password'));
});

test('players, chat and events appear as they happen', async () => {
  await openLiveView();
  await see(page.getByText('Nobody is on the server.'));
  game.play('join 3 red ^1Ri^4co');
  await see(page.getByRole('rowgroup').filter({ hasText: 'Red 1' }).filter({ hasText: 'Rico' }));
  await see(events().getByText('Rico joined'));

  game.play('say 3 <b>who</b> took my ^2vest?');
  await see(chat().getByText('Rico: <b>who</b> took my vest?'));
  game.play('name 3 Nine');
  await see(events().getByText('Rico is now Nine'));
  game.play('map ut4_abbey');
  await see(page.getByText('ut4_abbey · 1 of 16 players'));

  game.play('leave 3');
  await see(events().getByText('Nine left'));
  await see(page.getByText('Nobody is on the server.'));
  assert.equal(await events().getByText('joined').count(), 1, 'a new map is no new player');
});

test('a chat line reaches the game', async () => {
  await openLiveView();
  await page.getByLabel('Message to everyone on the server').fill('good evening');
  await page.keyboard.press('Enter');
  await game.got('say good evening');
  await see(chat().getByText('admin: good evening sent'));
});

test('the page comes back by itself when the connection was lost', async () => {
  await openLiveView();
  await see(page.getByText('Nobody is on the server.'));
  line.cut();
  await see(page.getByRole('status').getByText('No connection'));
  game.play('join 5 blue Ana');
  await line.open();
  await see(player('Ana'));
  await page.getByRole('status').getByText('No connection').waitFor({ state: 'detached' });
  game.play('say 5 back again');
  await see(chat().getByText('Ana: back again'));
  game.play('leave 5');
});

test('a game server that has gone silent is told from a quiet one', async () => {
  await openLiveView();
  const warning = page.getByRole('status').getByText('The game server does not answer.');
  game.play('silence');
  await see(warning);
  game.play('answer');
  await warning.waitFor({ state: 'detached' });
});

test('the page runs no script that got into it', async () => {
  await openLiveView();
  await page.evaluate(() => {
    const script = document.createElement('script');
    script.textContent = 'document.title = "taken over"';
    document.body.append(script);
  });
  assert.notEqual(await page.title(), 'taken over');
});

test('an expired sign-in leads back to the form', async () => {
  await openLiveView();
  await page.evaluate(() => {
    const [[key, session]] = Object.entries(localStorage);
    localStorage.setItem(key, session.replace(/"token":"[^"]*"/, '"token":"old"'));
  });
  await page.reload();
  await see(page.getByText('Your sign-in has expired.'));
  await signIn();
  await see(serverName());
});

test('every colour of the game is legible, in the light and in the dark', async () => {
  await openLiveView();
  game.play('join 7 red Painter', `say 7 ${[...'0123456789'].map((c) => `^${c}c${c}`).join('')}`);
  await see(chat().getByText('c9'));
  for (const colorScheme of ['light', 'dark']) {
    await page.emulateMedia({ colorScheme });
    const contrasts = await chat()
      .getByText(/^c\d$/)
      .evaluateAll((texts) => {
        const luminance = (color) => {
          const [r, g, b] = color.match(/[\d.]+/g).map((part) => {
            const value = part / 255;
            return value <= 0.04045 ? value / 12.92 : ((value + 0.055) / 1.055) ** 2.4;
          });
          return 0.2126 * r + 0.7152 * g + 0.0722 * b;
        };
        const ground = luminance(getComputedStyle(texts[0].closest('.panel')).backgroundColor);
        return texts.map((text) => {
          const ink = luminance(getComputedStyle(text).color);
          return (Math.max(ink, ground) + 0.05) / (Math.min(ink, ground) + 0.05);
        });
      });
    assert.equal(contrasts.length, 10);
    assert.ok(Math.min(...contrasts) >= 4.5, `${colorScheme}: ${contrasts}`);
  }
});
