/*
 * Tries the kit's controls in a plain Chromium, without the application, on a gallery page that is
 * built once. The browser is shared, but each test gets a fresh page, so added styles and replaced
 * timers do not reach the next one. Most checks poll, since layers open, fade and hand back the
 * focus with a delay.
 */
import { type Browser, chromium, type Page } from 'playwright-core';
import { afterAll, afterEach, beforeAll, beforeEach, expect, it } from 'vitest';
import { buildPage } from './buildPage.ts';

let browser: Browser;
let page: Page;
let show: (page: Page) => Promise<void>;

beforeAll(async () => {
  show = await buildPage('src/window/ui/kit/gallery/gallery.tsx');
  browser = await chromium.launch({ executablePath: '/usr/bin/chromium', args: ['--no-sandbox'] });
});
afterAll(() => browser?.close());
beforeEach(async () => {
  page = await browser.newPage({ viewport: { width: 1000, height: 600 } });
  await show(page);
});
afterEach(() => page.close());

const button = (name: string) => page.getByRole('button', { name, exact: true });
/**
 * The selector takes alert dialogs as well, and leaves out those hidden from assistive technology.
 * A dialog below another one is hidden like that, so the list names only the uppermost.
 */
const dialogs = () =>
  page.locator('[role$=dialog]:not([aria-hidden])').getByRole('heading').allTextContents();
const focused = () => page.evaluate(() => document.activeElement?.textContent);

/** A new layer listens for presses from a timer on, and the browser takes input before timers. No hand is that fast. */
async function pressOutside(): Promise<void> {
  await page.evaluate(() => new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve))));
  await page.mouse.click(5, 5);
}

it('closes only the uppermost of several layers at a press outside all of them', async () => {
  await button('Edit…').click();
  await button('Speaker').click();
  await page.getByLabel('Who is speaking?').waitFor();
  // Three layers follow in this test, and each press may close just one: first the speaker's,
  // later the question, then the dialog beneath it.
  await pressOutside();
  await expect.poll(() => page.getByLabel('Who is speaking?').count()).toBe(0);
  expect(await dialogs()).toEqual(['Edit the recording']);

  await button('Delete…').click();
  await expect.poll(dialogs).toEqual(['Delete this recording?']);
  await pressOutside();
  await expect.poll(dialogs).toEqual(['Edit the recording']);
  await pressOutside();
  await expect.poll(dialogs).toEqual([]);
});

/** What a layer does from a timer when it leaves then comes after the next keys, as on a busy machine. */
const HOLD_TIMERS = `{
  const [held, own] = [[], setTimeout];
  setTimeout = (run) => held.push(run);
  letTimersRun = () => {
    setTimeout = own;
    held.forEach((run) => run());
  };
}`;

it.each([
  ['fades away', true, false],
  ['is gone at once', false, false],
  ['is answered before its menu has left', false, true],
])('answers a question that %s with the keys alone, and gives the focus back', async (_how, fades, early) => {
  if (!fades) await page.addStyleTag({ content: '* { animation: none !important }' });
  await button('Ask').press('Enter');
  await expect.poll(focused).toBe('Confirm');
  await page.keyboard.press('Enter');
  await expect.poll(focused).toBe('Ask');

  // The question comes from a menu, and an answer to it opens the next dialog.
  await button('Menu').press('Enter');
  // Timers are held from before the menu closes until the question is open and Tab was pressed.
  // What the menu does late must not take the focus from the question.
  if (early) await page.evaluate(HOLD_TIMERS);
  await page.getByRole('menuitem', { name: 'Delete…' }).press('Enter');
  await expect.poll(focused).toBe('Cancel');
  // This question starts at Cancel, unlike the one before, so Tab is needed to reach the button
  // that confirms.
  await page.keyboard.press('Tab');
  if (early) await page.evaluate('letTimersRun()');
  await page.keyboard.press('Enter');
  await expect.poll(focused).toBe('OK');
  await expect.poll(dialogs).toEqual(['The recording is gone']);
  await page.keyboard.press('Escape');
  // The menu's entry is long gone, so after two dialogs the focus has to return to the button that
  // opened the menu.
  await expect.poll(focused).toBe('Menu');
});

it("lets a view's own class win over those of the control", async () => {
  // A rule in a layer loses to one outside of layers, so the 20 pixels hold only if the control's
  // own height is set in a layer too.
  await page.addStyleTag({ content: '@layer utilities { .low { height: 20px } }' });
  const low = button('Menu');
  await low.evaluate((element) => element.classList.add('low'));
  expect((await low.boundingBox())?.height).toBe(20);
});
