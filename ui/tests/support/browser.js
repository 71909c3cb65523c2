import { accessSync, constants } from 'node:fs';
import { delimiter, join } from 'node:path';

import { chromium } from 'playwright-core';

function executable() {
  if (process.env.QV_CHROMIUM) return process.env.QV_CHROMIUM;
  for (const directory of process.env.PATH.split(delimiter)) {
    const path = join(directory, 'chromium');
    try {
      accessSync(path, constants.X_OK);
      return path;
    } catch {
      // Try the next directory.
    }
  }
  throw new Error('There is no chromium on PATH; set QV_CHROMIUM to use another browser.');
}

// A headless browser with a fresh profile and no background network traffic.
export function openBrowser() {
  return chromium.launch({
    executablePath: executable(),
    args: [
      '--disable-background-networking',
      '--disable-component-update',
      '--disable-gpu',
      '--disable-quic',
      '--disable-sync',
      '--no-first-run',
    ],
  });
}
