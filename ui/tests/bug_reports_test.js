import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';

import { fleetFixture, writeIn } from './support/fleet.js';
import { button, checkAppearance, dialog, field, fill, link, phone, see } from './support/page.js';
import { eventually } from './support/wait.js';

// Prints its second line when the test says so, and runs until it is cancelled.
const agent = `#!/bin/sh
echo "thinking with $2"
while [ ! -e "$HOME/continue" ] && [ -d "$HOME" ]; do sleep 0.1; done
echo "found the cause"
while [ -d "$HOME" ]; do sleep 0.1; done
`;

const fixture = fleetFixture(({ master }) => {
  const git = (command) => execFileSync('git', command.split(' '), { cwd: master.directory });
  git('init -q -b main origin');
  git(
    '-C origin -c user.name=Test -c user.email=test@example.org commit -q --allow-empty -m start',
  );
  git('clone -q origin repository');
  const aibug = {
    enabled: true,
    repo_dir: join(master.directory, 'repository'),
    work_dir: join(master.directory, 'jobs'),
    copilot_bin: writeIn(master, 'agent', agent, 0o755),
    default_model: 'small',
    fallback_models: ['large'],
  };
  return { aibug };
});

async function stored(id) {
  return fixture.master.api('GET', `/bug-reports/${id}`);
}

test('a visitor reports a bug, and an administrator triages and deletes it', async (t) => {
  const title = '<img src=x onerror=alert(1)> crashes the bot';
  const visitor = await fixture.open(t, '/', { session: null, viewport: phone });
  await link(visitor, 'Report a bug').click();
  await fill(visitor, { Summary: title, 'What happened?': 'It went silent.\nEvery time.' });
  await field(visitor, 'Severity').selectOption('High');
  await checkAppearance(visitor, 'bug form');
  await button(visitor, 'Send report').click();
  await see(visitor, 'has the number 1');

  const page = await fixture.open(t, '/bug-reports');
  await checkAppearance(page, 'bug reports');
  await link(page, title).click();
  await field(page, 'Status').selectOption('Triaged');
  await field(page, 'Notes').fill('Reproduced.');
  await button(page, 'Save').click();
  await see(page, 'The report was saved');
  const { status, severity, admin_notes } = (await stored(1)).report;
  assert.deepEqual([status, severity, admin_notes], ['triaged', 'high', 'Reproduced.']);
  await checkAppearance(page, 'bug report');

  await page.goto('/bug-reports/reports?status=new');
  await see(page, 'No report has this status');
  await page.goBack();
  await button(page, 'Delete report').click();
  await button(dialog(page), 'Delete report').click();
  await see(page, 'Nobody has reported a bug');
  await assert.rejects(stored(1), /404/);
});

test('an approved report starts a job with the chosen model, whose log grows until it is cancelled', async (t) => {
  const { id } = await fixture.master.api('POST', '/bug-reports', { title: 'Votes are lost' });
  const page = await fixture.open(t, `/bug-reports/reports/${id}`);
  await button(page, 'Approve for a fix').click();
  await field(page, 'Model').selectOption('large');
  await checkAppearance(page, 'bug approval');
  await button(page, 'Start fix job').click();
  await see(page.getByRole('log'), 'thinking with large');
  writeFileSync(join(fixture.master.directory, 'continue'), '');
  await see(page.getByRole('log'), 'found the cause');
  await checkAppearance(page, 'bug job');

  await button(page, 'Cancel job').click();
  await button(dialog(page), 'Cancel job').click();
  await see(page, 'Cancelled by admin');
  await eventually(async () => (await stored(id)).jobs[0].status === 'cancelled');
  await page.goto('/bug-reports/jobs');
  await checkAppearance(page, 'bug jobs');
});
