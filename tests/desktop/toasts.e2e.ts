/*
 * Builds a page with the real toasts, opens it in Chromium and plays the part of its window: the
 * tests resize the page and check what the toasts show or which heights they ask for. Commands go
 * into the page through its global named toasts, and the list of requested heights comes back the
 * same way. One page serves the tests in order and that list is not emptied between them, so a
 * test must leave the page as the next one expects it.
 */
import { type Browser, type CDPSession, chromium, type Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { buildPage } from './buildPage.ts';
import type { ToastsPage } from './toastsPage.tsx';

const GUTTER = 24;
const ERROR_WIDTH = 466;

declare const toasts: ToastsPage;
let browser: Browser;
let page: Page;
let devtools: CDPSession;

/** The page's window alone: the screen keeps its size. */
const resize = (width: number, height: number) =>
  devtools.send('Emulation.setDeviceMetricsOverride', {
    width,
    height,
    screenWidth: 1440,
    screenHeight: 900,
    deviceScaleFactor: 1,
    mobile: false,
  });

beforeAll(async () => {
  const show = await buildPage('tests/desktop/toastsPage.tsx');
  browser = await chromium.launch({ executablePath: '/usr/bin/chromium', args: ['--no-sandbox'] });
  page = await browser.newPage({ viewport: null });
  devtools = await page.context().newCDPSession(page);
  await resize(208, 120);
  await show(page);
  await page.waitForFunction(() => 'toasts' in globalThis);
});
afterAll(() => browser?.close());

const requestedHeights = () => page.evaluate(() => toasts.requestedHeights);

it.each(['reduce', 'no-preference'] as const)(
  'shows no half of a notice while its window is still to grow for it (motion: %s)',
  async (reducedMotion) => {
    await page.emulateMedia({ reducedMotion });
    await resize(208, 120);
    const opacityOfNotice = () =>
      page.evaluate(async () => {
        // Three frames give the page time to lay out and style the notice before its opacity is
        // read; read at once, the value could be an old one.
        for (let frame = 0; frame < 3; frame++) await new Promise(requestAnimationFrame);
        return getComputedStyle(document.querySelector('.toasts') ?? document.body).opacity;
      });
    await page.evaluate(() => toasts.toast({ title: 'Microphone restored', duration: 0 }));
    expect(await opacityOfNotice()).toBe('0');
    await resize(400, 500);
    expect(await opacityOfNotice()).toBe('1');
    await page.evaluate(() => toasts.dismiss());
    await page.getByRole('status').waitFor({ state: 'detached' });
  },
);

it("leaves the pill's menu free", async () => {
  await resize(400, 500);
  await page.evaluate(() => {
    toasts.showMenu(true);
    toasts.toast({ title: 'Shortcut changed', duration: 0 });
  });
  const [menu, toast] = [page.getByRole('menu'), page.getByRole('status')];
  await toast.waitFor();
  const bottomOfToast = () => toast.evaluate((element) => element.getBoundingClientRect().bottom);
  await expect.poll(bottomOfToast).toBeLessThan((await menu.boundingBox())?.y ?? 0);
  await page.evaluate(() => {
    toasts.showMenu(false);
    toasts.dismiss();
  });
  await toast.waitFor({ state: 'detached' });
  await resize(208, 120);
});

it('asks for a window that holds a whole error card, once the card has its width', async () => {
  await page.evaluate(() =>
    toasts.toast({
      title: 'Transcription failed',
      description: 'The speech server did not answer in time. '.repeat(8),
      presentation: 'dictation-error',
      duration: 0,
      actions: ['Retry', 'View Transcript'].map((label) => ({ label, onClick: () => undefined })),
    }),
  );
  const card = page.getByRole('alert');
  await expect.poll(() => card.evaluate((element) => element.hasAttribute('data-ready'))).toBe(true);
  // The window is still 208 wide from the test before, less than the 466 of the card, and a height
  // measured now would be that of text wrapped too narrowly.
  expect(await requestedHeights()).toEqual([]);

  await resize(ERROR_WIDTH, 112);
  await expect.poll(requestedHeights).toHaveLength(1);
  const [height = 0] = await requestedHeights();
  // If the card asks for 300, the window gets 324, and the card must come out 300 high with
  // nothing left to scroll.
  await resize(ERROR_WIDTH, height + GUTTER);
  await expect
    .poll(() => card.evaluate(({ clientHeight, scrollHeight }) => [clientHeight, scrollHeight]))
    .toEqual([height, height]);

  await page.evaluate(() => toasts.toast({ title: 'Microphone restored', duration: 0 }));
  // The second entry follows the first in the same list, and has to be larger because two notices
  // now stand in the window.
  await expect.poll(requestedHeights).toHaveLength(2);
  expect((await requestedHeights())[1]).toBeGreaterThan(height);
});
