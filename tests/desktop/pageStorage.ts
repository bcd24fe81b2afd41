import { existsSync } from 'node:fs';
import { cp, mkdir, mkdtemp, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { chromium } from 'playwright-core';

const ORIGIN = 'https://app.orvane.localhost';
const STORAGE = 'Default/Local Storage';

/** Puts entries into what the windows have stored, while the application does not run. Null removes one. */
export async function storeForPages(userData: string, entries: Record<string, string | null>): Promise<void> {
  const kept = join(userData, 'browser', STORAGE);
  await mkdir(userData, { recursive: true });
  // A profile of its own: this browser's other files are not what the application's would have left.
  const profile = await mkdtemp(`${userData}-`);
  try {
    if (existsSync(kept)) await cp(kept, join(profile, STORAGE), { recursive: true });
    const browser = await chromium.launchPersistentContext(profile, { executablePath: '/usr/bin/chromium' });
    const page = browser.pages()[0] ?? (await browser.newPage());
    await page.route(`${ORIGIN}/`, (route) => route.fulfill({ contentType: 'text/html', body: '' }));
    await page.goto(ORIGIN);
    await page.evaluate((all) => {
      for (const [key, value] of all) {
        if (value === null) localStorage.removeItem(key);
        else localStorage.setItem(key, value);
      }
    }, Object.entries(entries));
    await browser.close();
    await rm(kept, { recursive: true, force: true });
    await cp(join(profile, STORAGE), kept, { recursive: true });
  } finally {
    await rm(profile, { recursive: true, force: true, maxRetries: 5 });
  }
}
