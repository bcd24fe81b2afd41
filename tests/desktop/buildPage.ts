/*
 * Bundles one entry with Vite in memory and answers a function that puts the result into a browser
 * page, with no web server and no files written. The build runs once, so that function can serve
 * several pages. Its order matters: routes stand before the page is opened, and styles are in
 * before the entry script runs.
 */
import type { Page } from 'playwright-core';
import { build, type Rolldown } from 'vite';

const ADDRESS = 'https://page.test/';

/** Builds a part of the interface by itself. Answers what shows it in a browser's page. */
export async function buildPage(entry: string): Promise<(page: Page) => Promise<void>> {
  const [{ output }] = (await build({
    configFile: 'vite.config.ts',
    root: '.',
    logLevel: 'error',
    build: { write: false, lib: { entry, formats: ['es'], fileName: 'page' } },
    define: { 'process.env.NODE_ENV': '"development"' },
  })) as [Rolldown.RolldownOutput];
  const scripts = output.filter((file) => file.type === 'chunk');
  const body = '<!doctype html><div id="root"></div>';
  return async (page) => {
    await page.route(ADDRESS, (route) => route.fulfill({ contentType: 'text/html', body }));
    // The entry asks for the other scripts itself
    for (const { fileName, code } of scripts) {
      await page.route(ADDRESS + fileName, (route) =>
        route.fulfill({ contentType: 'text/javascript', body: code }),
      );
    }
    await page.goto(ADDRESS);
    for (const file of output) {
      if (file.type === 'asset') await page.addStyleTag({ content: String(file.source) });
    }
    // Only the entry gets a script tag, as a module, so its relative imports resolve to the routes
    // above.
    for (const { isEntry, fileName } of scripts) {
      if (isEntry) await page.addScriptTag({ type: 'module', url: ADDRESS + fileName });
    }
  };
}
