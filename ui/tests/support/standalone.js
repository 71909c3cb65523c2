import { after, before } from 'node:test';

import { openBrowser } from './browser.js';
import { Game } from './game.js';
import { openPage } from './page.js';
import { Quorvane } from './quorvane.js';
import { eventually } from './wait.js';

// A standalone bot, its game server and a browser for the tests of one file. `configure` gets the
// fixture before the bot starts and returns additional configuration tables.
export function standaloneFixture(configure = () => ({})) {
  const fixture = {
    bot: new Quorvane(),

    // Opens the path, signed in as the administrator unless `options` has another session.
    open(t, path, { origin = fixture.bot.url, ...options } = {}) {
      return openPage(t, fixture.browser, origin + path, {
        session: fixture.bot.session,
        ...options,
      });
    },

    // Connects a player and returns them as the API lists them, once the bot has stored them.
    join(slot, team, name) {
      fixture.game.play(`join ${slot} ${team} ${name}`);
      return eventually(async () => {
        const { players } = await fixture.bot.api('GET', '/players');
        return players.find((player) => player.cid === `${slot}` && player.id > 0);
      });
    },
  };

  before(async () => {
    fixture.game = await Game.start();
    fixture.browser = await openBrowser();
    await fixture.bot.start({ game: fixture.game, tables: await configure(fixture) });
    // The bot follows the game log only after its initial synchronisation.
    await eventually(async () => (await fixture.bot.api('GET', '/server/status')).map_name);
  });
  after(async () => {
    await fixture.browser?.close();
    await fixture.bot.stop();
    await fixture.game?.stop();
  });
  return fixture;
}
