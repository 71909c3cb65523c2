import assert from 'node:assert/strict';
import { appendFileSync } from 'node:fs';
import { test } from 'node:test';

import { Game } from './support/game.js';
import {
  button,
  checkAppearance,
  dialog,
  field,
  link,
  phone,
  row,
  see,
  sentGuids,
} from './support/page.js';
import { Proxy } from './support/proxy.js';
import { Quorvane } from './support/quorvane.js';
import { standaloneFixture } from './support/standalone.js';
import { eventually } from './support/wait.js';

const fixture = standaloneFixture();

const chat = (page) => page.getByRole('log', { name: 'Chat' });
const events = (page) => page.getByRole('log', { name: 'Events' });

// Returns once the live feed is connected, so that the page sees every later event.
async function openLive(t, options) {
  const page = await fixture.open(t, '/live', options);
  await page.locator('[data-feed=open]').waitFor();
  return page;
}

async function openProxy(t) {
  const proxy = new Proxy(fixture.bot.url);
  await proxy.open();
  t.after(() => proxy.close());
  return proxy;
}

test('players, chat and events appear as they happen', async (t) => {
  const { game } = fixture;
  const page = await openLive(t);
  await see(page, 'Nobody is on the server.');
  game.play('join 3 red ^1Ri^4co');
  await see(page.getByRole('rowgroup').filter({ hasText: 'Red 1' }), 'Rico');
  await see(events(page), 'Rico joined');

  game.play('say 3 <b>who</b> took my ^2vest?');
  await see(chat(page), 'Rico: <b>who</b> took my vest?');
  game.play('name 3 Nine');
  await see(events(page), 'Rico is now Nine');
  for (const winner of ['Red', 'Draw']) {
    appendFileSync(game.log, `  1:00 SurvivorWinner: ${winner}\n`);
  }
  await see(events(page), 'Red won the round');
  await see(events(page), 'The round was a draw');
  game.play('map ut4_abbey');
  await see(page, /ut4_abbey · .*1 of 16 players/);

  game.play('leave 3');
  await see(events(page), 'Nine left');
  await see(page, 'Nobody is on the server.');
  assert.equal(await events(page).getByText('joined').count(), 1, 'a map change is not a join');
});

test('a kick and a ban take two taps on a phone', async (t) => {
  const camper = await fixture.join(4, 'red', 'Camper');
  const cheater = await fixture.join(5, 'blue', 'Cheater');
  const page = await fixture.open(t, '/live', { viewport: phone });

  const guids = sentGuids(page);

  await button(page, 'Manage Camper').click();
  await checkAppearance(page, 'live player actions');
  await button(page, 'Kick').click();
  await fixture.game.received(/(client)?kick 4/);
  await row(page, 'Camper').waitFor({ state: 'detached' });

  await button(page, 'Manage Cheater').click();
  await field(page, 'Reason (optional)').fill('wallhack');
  await button(page, 'Ban for 1 day').click();
  await see(page, 'Cheater was banned for 1 day.');
  const { penalties } = await fixture.bot.api('GET', `/penalties?client_id=${cheater.id}`);
  const ban = penalties.find((penalty) => penalty.penalty_type === 'TempBan');
  assert.deepEqual([ban.reason, ban.duration], ['wallhack', 1440]);

  fixture.game.play('silence status'); // which does not list the next player
  appendFileSync(
    fixture.game.log,
    '  1:00 ClientConnect: 7\n  1:00 ClientUserinfo: 7 \\ip\\10.0.0.8:27960\\name\\NoGuid\n',
  );
  await button(page, 'Manage NoGuid').click();
  await button(page, 'Kick').click();
  await see(page, /NoGuid: Kick failed/);
  fixture.game.play('answer');
  assert.deepEqual(guids, [camper.guid, cheater.guid, '']);
});

test('the second half of a slow double click reaches no button of the dialog', async (t) => {
  await fixture.join(13, 'red', 'Lucky');
  const page = await fixture.open(t, '/live');
  const devtools = await page.context().newCDPSession(page);
  await devtools.send('Animation.enable');
  await devtools.send('Animation.setPlaybackRate', { playbackRate: 0 });
  await button(page, 'Manage Lucky').click();
  const isHit = await button(page, 'Ban for 1 day').evaluate((element) => {
    for (const animation of document.getAnimations()) animation.currentTime = 450;
    const { x, y } = element.getBoundingClientRect();
    return document.elementFromPoint(x + 5, y + 5) === element;
  });
  assert.equal(isHit, false);
});

test('chat, private messages, mutes and map changes reach the game', async (t) => {
  await fixture.join(6, 'blue', 'Loud');
  const page = await fixture.open(t, '/live');
  await page.clock.setSystemTime(Date.now() + 3_600_000);
  await page.reload();
  await field(page, 'Message to everyone on the server').fill('good evening');
  await page.keyboard.press('Enter');
  await fixture.game.received(/say .*good evening/);
  await see(chat(page), 'admin: good evening sent');
  await eventually(async () => {
    fixture.game.play('say 6 hello'); // only an answer in a later second is below the question
    return (await chat(page).getByRole('listitem').last().textContent()).includes('Loud: hello');
  });

  await button(page, 'Manage Loud').click();
  await field(page, 'Private message').fill('last warning');
  await page.keyboard.press('Enter');
  await fixture.game.received(/tell 6 .*last warning/);
  await button(page, 'Manage Loud').click();
  await button(page, 'Mute').click();
  await fixture.game.received('mute 6');

  await button(page, 'Change map').click();
  await field(dialog(page), 'Map').fill('ut4_trunpike');
  await button(dialog(page), 'Change map').click();
  await see(dialog(page), 'does not list ut4_trunpike');
  await button(page, 'Scan').click();
  await page.locator('datalist option[value=ut4_turnpike]').waitFor({ state: 'attached' });
  await field(dialog(page), 'Map').fill('ut4_turnpike');
  await field(page, 'When').selectOption('next');
  await button(dialog(page), 'Change map').click();
  await fixture.game.received(/.*g_nextmap "?ut4_turnpike/);
});

test('an open dialog does not act on the next player in the slot', async (t) => {
  await fixture.join(8, 'red', 'Leaver');
  const page = await fixture.open(t, '/live');
  await button(page, 'Manage Leaver').click();
  await button(page, 'Ban permanently').click();
  await see(page, 'Ban Leaver permanently?');
  fixture.game.play('leave 8');
  await see(page, 'This player has left the server.');
  await fixture.join(8, 'red', 'Innocent');
  await page.getByText('Innocent').first().waitFor();
  assert.ok(await button(page, 'Ban permanently').isDisabled());
  assert.equal(await dialog(page).count(), 1, 'the question is closed');
});

test('the page recovers from a lost connection', async (t) => {
  const proxy = await openProxy(t);
  const page = await openLive(t, { origin: proxy.url });
  proxy.close();
  await see(page.getByRole('alert'), 'Quorvane does not answer');
  await fixture.join(9, 'blue', 'Ana');
  await proxy.open();
  await button(page, 'Manage Ana').waitFor();
  await page.locator('[data-feed=open]').waitFor();
  fixture.game.play('say 9 back again');
  await see(chat(page), 'Ana: back again');
  assert.equal(await page.getByRole('alert').count(), 0);

  proxy.close();
  await Promise.all([
    page.waitForEvent('requestfailed', (request) => request.url().includes('/setup/status')),
    link(page, 'Players').click(), // an area that has not been loaded yet
  ]);
  await see(page.getByRole('alert'), 'could not be shown');
  await proxy.open();
  await see(page, 'Include former names');
});

test('without the websocket, players and chat are polled', async (t) => {
  const proxy = await openProxy(t);
  proxy.blocksWebsockets = true;
  const page = await fixture.open(t, '/live', { origin: proxy.url });
  await see(page, 'The live feed is blocked');
  await fixture.join(10, 'red', 'Polly');
  await row(page, 'Polly').waitFor();
  fixture.game.play('say 10 can you read this');
  await see(chat(page), 'Polly: can you read this');
});

test('all game colours are legible in both themes', async (t) => {
  await fixture.join(7, 'red', '^3[WWW]^5Painter_With_A_Long_Name');
  const page = await openLive(t);
  fixture.game.play(`say 7 ${[...'0123456789'].map((code) => `^${code}hue${code} `).join('')}`);
  await see(chat(page), 'hue9');
  await checkAppearance(page, 'live');
  await page.setViewportSize(phone);
  await button(page, 'Chat').click();
  await checkAppearance(page, 'live chat');
});

test('a game server that does not answer is reported, and a ban still holds', async (t) => {
  await fixture.join(12, 'red', 'Stuck');
  const page = await openLive(t);
  const warning = page.getByText('may be out of date. Reason: no reply.');
  fixture.game.play('silence');
  await warning.waitFor();
  await button(page, 'Manage Stuck').click();
  await button(page, 'Ban permanently').click();
  await checkAppearance(page, 'live permanent ban');
  await button(page, 'Ban').click();
  await see(dialog(page).getByRole('alert'), 'Stuck: The ban is stored, but the kick failed');
  await checkAppearance(page, 'live ban without kick');
  fixture.game.play('answer');
  await eventually(async () => (await warning.count()) === 0);
});

test('a wrong RCON password is named, with a link to the settings', async (t) => {
  const game = await Game.start();
  const bot = new Quorvane();
  t.after(() => Promise.all([bot.stop(), game.stop()]));
  await bot.start({ game, tables: { server: { rcon_password: 'wrong' } } });
  const page = await fixture.open(t, '/live', { origin: bot.url, session: bot.session });
  await see(page.getByRole('alert'), 'rejects rcon_password');
  await see(page, 'The player list is not available.');
  assert.equal(await page.getByText('The bot is starting').count(), 0);
  await checkAppearance(page, 'live wrong password');
  await page.getByRole('link', { name: 'Check the settings' }).click();
  await field(page, 'RCON password').waitFor();
});

test('administrators learn that the game log is missing', async (t) => {
  const game = await Game.start();
  const bot = new Quorvane();
  t.after(() => Promise.all([bot.stop(), game.stop()]));
  await bot.start({ game, tables: { server: { game_log: '/missing/games.log' } } });
  const page = await fixture.open(t, '/live', { origin: bot.url, session: bot.session });
  await see(page, 'The bot does not read the game log');
  await checkAppearance(page, 'live without game log');

  game.play('join 3 red Rico');
  await button(page, 'Manage Rico').click();
  await page.route('**/players', () => {}); // the page keeps showing Rico
  game.play('leave 3');
  await eventually(async () => (await bot.api('GET', '/players')).players.length === 0);
  await button(page, 'Ban permanently').click();
  await button(page, 'Ban').click();
  await see(page, 'Rico was banned permanently. Nobody was kicked: the player has left.');
});

test('a permanent ban is sent while a kick is still running, and a failed kick stays visible', async (t) => {
  await fixture.join(14, 'red', 'Both');
  const page = await fixture.open(t, '/live');
  const [kick, ban] = ['kick', 'ban'].map(
    (action) => new Promise((resolve) => page.route(`**/${action}`, resolve)),
  );
  await button(page, 'Manage Both').click();
  await button(page, 'Kick').click();
  await button(page, 'Ban permanently').click();
  await button(page, 'Ban').click();
  await (await kick).abort();
  await see(page, 'Both: the kick was not confirmed.');
  await (await ban).continue();
  await see(page, 'Both was banned permanently.');
  await see(dialog(page).getByRole('alert'), 'Both: the kick was not confirmed.');
});

test('a failure is shown even if its dialog was closed in the meantime', async (t) => {
  await fixture.join(11, 'red', 'Slow');
  const page = await fixture.open(t, '/live');
  const held = new Promise((resolve) => page.route('**/kick', resolve));
  await button(page, 'Manage Slow').click();
  await button(page, 'Kick').click();
  await button(dialog(page), 'Close').click();
  await (await held).abort();
  await see(page, 'Slow: the kick was not confirmed.');
});

test('an answer does not close a dialog that was opened since', async (t) => {
  const page = await fixture.open(t, '/live');
  const held = new Promise((resolve) => page.route('**/map', resolve));
  await button(page, 'Change map').click();
  await field(dialog(page), 'Map').fill('ut4_casa');
  await button(dialog(page), 'Change map').click();
  const request = await held;
  await button(dialog(page), 'Close').click();
  await button(page, 'Change map').click();
  await field(dialog(page), 'Map').fill('ut4_abbey');
  await request.continue();
  await see(page, 'The change to ut4_casa was sent.');
  assert.equal(await field(dialog(page), 'Map').inputValue(), 'ut4_abbey');
});
