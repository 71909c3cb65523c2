import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { join } from 'node:path';

import { eventually, timeout } from './wait.js';

export const wide = { width: 1360, height: 860 };
export const narrow = { width: 1024, height: 768 };
export const phone = { width: 390, height: 780 };

const axeSource = readFileSync(
  createRequire(import.meta.url).resolve('axe-core/axe.min.js'),
  'utf8',
);

// A page in a browser context of its own, which is closed after the test `t`. The test fails if the
// page throws. `session` is a response of /auth/login.
export async function openPage(t, browser, url, { session, viewport = wide } = {}) {
  const localStorage = session
    ? [{ name: 'quorvane.session', value: JSON.stringify(session) }]
    : [];
  const context = await browser.newContext({
    baseURL: url,
    viewport,
    locale: 'en-US',
    storageState: { cookies: [], origins: [{ origin: new URL(url).origin, localStorage }] },
  });
  context.setDefaultTimeout(timeout);
  const errors = [];
  const page = await context.newPage();
  page.on('pageerror', (error) => errors.push(error));
  // Rendering errors are caught by the error boundary, and React only logs them. An area that cannot
  // be loaded is one too, but tests cut the connection on purpose.
  page.on(
    'console',
    (message) =>
      /^\w*Error: (?!Failed to fetch)/.test(message.text()) && errors.push(message.text()),
  );
  t.after(async () => {
    await context.close();
    assert.deepEqual(errors, []);
  });
  await page.goto(url);
  return page;
}

// Locators. `scope` is a page or another locator.
export const button = (scope, name) => scope.getByRole('button', { name, exact: true });
export const link = (scope, name) => scope.getByRole('link', { name, exact: true });
export const field = (scope, label) => scope.getByLabel(label, { exact: true });
export const row = (scope, text) => scope.getByRole('row').filter({ hasText: text });
export const dialog = (page) => page.getByRole('dialog');

// Waits until the text is visible.
export function see(scope, text) {
  return scope.getByText(text).filter({ visible: true }).first().waitFor();
}

export async function fill(scope, valuesByLabel) {
  for (const [label, value] of Object.entries(valuesByLabel)) await field(scope, label).fill(value);
}

async function seriousViolations(page) {
  if (!(await page.evaluate(() => 'axe' in window))) await page.evaluate(axeSource);
  const { violations } = await page.evaluate(() => axe.run({ resultTypes: ['violations'] }));
  return violations
    .filter(({ impact }) => impact === 'serious' || impact === 'critical')
    .map(
      ({ id, nodes }) =>
        `${id}: ${nodes
          .map((node) => node.html)
          .slice(0, 3)
          .join(' ')}`,
    );
}

// The page, tables and dialogs that are wider than the window allows.
function sidewaysScrolling() {
  return [document.documentElement, ...document.querySelectorAll('.table, .roster, dialog')]
    .filter((element) => element.scrollWidth > element.clientWidth + 1)
    .map((element) => `${element.tagName}.${element.className}`);
}

// Checks what the page shows now, in three widths and both themes: no serious accessibility violation
// and no sideways scrolling. QV_SCREENSHOTS names a directory for screenshots.
export async function checkAppearance(page, name) {
  const original = page.viewportSize();
  await page.locator('h1').first().waitFor();
  await eventually(async () => (await page.locator('.loading').count()) === 0);
  for (const viewport of [wide, narrow, phone]) {
    const colorScheme = viewport === phone ? 'dark' : 'light';
    await page.emulateMedia({ colorScheme, reducedMotion: 'reduce' });
    await page.setViewportSize(viewport);
    if (process.env.QV_SCREENSHOTS) {
      const file = `${name.replace(/\W+/g, '-').replace(/^-/, '')}-${viewport.width}.png`;
      await page.screenshot({ path: join(process.env.QV_SCREENSHOTS, file) });
    }
    assert.deepEqual(await page.evaluate(sidewaysScrolling), [], `${name} at ${viewport.width} px`);
    assert.deepEqual(await seriousViolations(page), [], `${name}, ${colorScheme}`);
  }
  await page.setViewportSize(original);
}

// For page.route(): the request is carried out, but the page gets no answer.
export async function loseAnswer(route) {
  await route.fetch();
  await route.abort();
}

// Collects the GUID of each kick and ban that the page sends from now on.
export function sentGuids(page) {
  const guids = [];
  page.on('request', (request) => {
    if (/\/(kick|ban)$/.test(request.url())) guids.push(request.postDataJSON().guid);
  });
  return guids;
}
