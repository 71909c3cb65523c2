import { button, dialog, field, see } from './page.js';

// Provokes each refusal of the game server, starting on its console page, and waits for the error.
// `base` is the path below which the server's pages are.
export async function seeRefusals(page, base) {
  for (const [name, reason] of [
    ['sv_cheats', 'read only'],
    ['fs_basepath', 'write protected'],
    ['timescale', 'cheat protected'],
  ]) {
    await field(page, 'Variable').fill(name);
    await button(page, 'Read').click();
    await field(page, `Value of ${name}`).fill('2');
    await button(page, 'Set').click();
    await see(page.getByRole('alert'), `${name} is ${reason}.`);
  }

  await page.goto(`${base}/live`);
  await button(page, 'Change map').click();
  for (const [map, words] of [
    ['ut4_moon', "No map found matching 'ut4_moon'"],
    ['ut4', "Multiple maps found matching 'ut4': ut4_casa"],
  ]) {
    await field(dialog(page), 'Map').fill(map);
    for (const message of [`does not list ${map}.`, words]) {
      await button(dialog(page), 'Change map').click();
      await see(dialog(page).getByRole('alert'), message);
    }
  }
}
