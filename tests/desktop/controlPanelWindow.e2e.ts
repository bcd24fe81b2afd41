/*
 * Uses the control panel as a person would, with real mouse and keyboard input on a virtual
 * desktop, and compares what the window manager reports with what the page sees. One application
 * and one window serve all tests in order. Each test therefore leaves the window shown, with its
 * dialogs closed, and several read the current bounds first to compare with them later. Input
 * through hands goes by screen coordinates or by a located element, while panel and orvane.bridge
 * give direct access to the page and the application.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it, onTestFinished } from 'vitest';
import type { Point, Rect } from '../../src/shell/index.ts';
import { startApplication } from './application.ts';
import { type Hands, handsOn } from './hands.ts';
import { openTextField } from './openTextField.ts';
import { launchOrvane, type Orvane } from './orvane.ts';
import { untilTrue } from './untilTrue.ts';
import { startVirtualDesktop, type VirtualDesktop } from './virtualDesktop.ts';

let desktop: VirtualDesktop;
let orvane: Orvane;
let panel: Page;
let hands: Hands;

beforeAll(async () => {
  desktop = await startVirtualDesktop();
  orvane = await launchOrvane(desktop, { panel: true });
  panel = await orvane.window('control-panel');
  // Playwright dismisses a page's dialogs by itself unless something listens. This listener does
  // nothing but prevent that.
  panel.on('dialog', () => undefined);
  hands = handsOn(desktop, await desktop.window('orvane-control-panel'));
});
afterAll(async () => {
  await orvane?.quit();
  await desktop?.stop();
});

/**
 * A point in the title bar that is free to be dragged or clicked, found anew each time because the
 * window moves between tests.
 */
const title = async () => {
  const { x, y } = await hands.bounds();
  return { x: x + 100, y: y + 25 };
};
const size = async () => {
  const { width, height } = await hands.bounds();
  return `${width}x${height}`;
};
/** It follows its window later. */
const pageHasWindowSize = async () => {
  const { width, height } = await hands.bounds();
  await expect.poll(() => panel.evaluate('[innerWidth, innerHeight]')).toEqual([width, height]);
};
/**
 * A search without a hit fails, which is read here as an empty answer and so as a hidden window.
 */
const isShown = async () =>
  (await desktop.run('xdotool', ['search', '--onlyvisible', 'orvane-control-panel']).catch(() => '')) !== '';

it('copies a dictation of its history, pastes it into the program before, deletes it and clears all', async () => {
  const button = (name: string) => panel.getByRole('button', { name, exact: true });
  const rows = panel.getByRole('listitem');
  // A row with deleted_at set counts as gone, so clearing need not remove it from the table.
  const kept = () => orvane.rows('SELECT 1 FROM transcriptions WHERE deleted_at IS NULL').length;
  await panel.getByText('Nothing orvaned yet').waitFor();
  // Enough that the list still has a button for more after one of them is deleted.
  for (let number = 1; number <= 52; number++) await orvane.bridge.saveTranscription(`Thought ${number}`);
  const newest = rows.filter({ has: panel.getByText('Thought 52', { exact: true }) });

  await newest.hover();
  await newest.getByRole('button', { name: 'Copy' }).click();
  await expect.poll(() => orvane.bridge.readClipboard()).toBe('Thought 52');
  // A text that pasting must put back afterwards, as the poll below checks.
  await orvane.bridge.writeClipboard('Before');

  const closeField = await openTextField(desktop);
  // An answer of the application: it has seen the field in front by now
  expect(await orvane.bridge.readClipboard()).toBe('Before');
  // The panel now takes the front from the text field, so the paste has to find its way back to
  // the program before.
  await hands.activate();
  // Only log lines from here on count, not a success reported earlier.
  const from = orvane.log.length;
  await hands.click(newest);
  await hands.click(newest.getByRole('button', { name: 'Paste again' }));
  await orvane.waitFor('Paste successful', from);
  await expect.poll(() => orvane.bridge.readClipboard()).toBe('Before');
  expect(await closeField()).toBe('Thought 52');

  await newest.hover();
  await newest.getByRole('button', { name: 'More actions' }).click();
  await panel.getByRole('menuitem', { name: 'Delete' }).click();
  await button('Confirm').click();
  await newest.waitFor({ state: 'detached' });
  await button('Show more').click();
  // The exact match matters, as "Thought 10" to "Thought 19" also contain this text.
  await panel.getByText('Thought 1', { exact: true }).waitFor();

  await button('Clear all').click();
  await button('Confirm').click();
  await panel.getByText('Nothing orvaned yet').waitFor();
  expect(kept()).toBe(0);
  // While it is still there, the overlay would catch the mouse of the next test.
  await panel.locator('.kit-dialog-overlay').waitFor({ state: 'detached' });
});

it('is moved by its title and resized by its edges', async () => {
  expect(await hands.bounds()).toEqual({ x: 200, y: 50, width: 1200, height: 800 });
  // Pulls with the mouse until the window has the wanted bounds, and compares again when the drag
  // is over, so a window that jumps back is noticed. The page must have caught up before the next
  // pull.
  const pull = async (from: Point, to: Point, wanted: Rect) => {
    await hands.drag(from, to, () => expect.poll(hands.bounds).toEqual(wanted));
    await pageHasWindowSize(); // the edges lie in the page
    expect(await hands.bounds()).toEqual(wanted);
  };
  // The title goes 120 to the left and 24 up, so the corner moves from 200, 50 to 80, 26. Each
  // pull starts from the result of the one before.
  await pull({ x: 300, y: 75 }, { x: 180, y: 51 }, { x: 80, y: 26, width: 1200, height: 800 });
  // The lower right corner is at 1280, 826, and the hand takes it 3 pixels inside. Moving it by 60
  // both ways takes 60 off the width and the height.
  await pull({ x: 1277, y: 823 }, { x: 1217, y: 763 }, { x: 80, y: 26, width: 1140, height: 740 });
  // At the left edge only the horizontal 48 count: x grows from 80 to 128 and the width shrinks
  // from 1140 to 1092, so the right edge stays.
  await pull({ x: 82, y: 400 }, { x: 130, y: 500 }, { x: 128, y: 26, width: 1092, height: 740 });
});

it('is maximised by two clicks, and docks beside a meeting and takes a frame of the first run even then', async () => {
  // The bounds before maximising. Leaving the meeting or the first run must lead back to these,
  // not to the full screen.
  const own = await hands.bounds();
  await hands.click(await title(), { times: 2 });
  await panel.getByRole('button', { name: 'Restore' }).waitFor();
  await orvane.bridge.snapToMeetingMode();
  // A third of the 1600 pixels of the screen, at its right side: 1600 - 533 = 1067.
  await expect.poll(hands.bounds).toEqual({ x: 1067, y: 0, width: 533, height: 900 });
  const close = panel.getByRole('banner').getByRole('button', { name: 'Close' });
  await expect
    .poll(() => close.evaluate((button) => button.getBoundingClientRect().right < innerWidth && innerWidth))
    .toBe(533);
  await orvane.bridge.restoreFromMeetingMode();
  await expect.poll(hands.bounds).toEqual(own);

  await panel.getByRole('button', { name: 'Maximize' }).click();
  await panel.getByRole('button', { name: 'Restore' }).waitFor();
  await orvane.bridge.setOnboardingWindowMode('compact');
  await expect.poll(size).toBe('480x624');
  await orvane.bridge.setOnboardingWindowMode('restore');
  await expect.poll(hands.bounds).toEqual(own);
});

it('answers the keys of its menu, and zooms without the pill', async () => {
  const own = await size();
  await hands.activate();
  await hands.keys('F11');
  await expect.poll(size).toBe('1600x900');
  await hands.keys('F11');
  await expect.poll(size).toBe(own);
  await pageHasWindowSize();

  const pill = await orvane.window('pill');
  const [width, pillWidth] = await Promise.all([panel, pill].map((page) => page.evaluate(() => innerWidth)));
  await hands.keys('ctrl+equal', 'ctrl+equal');
  // The window keeps its size, so a page at 1.25 has fewer pixels of its own: 1092 / 1.25 = 873.6,
  // rounded up to 874.
  await expect.poll(() => panel.evaluate(() => innerWidth)).toBe(Math.ceil(Number(width) / 1.25));
  expect(await pill.evaluate(() => innerWidth)).toBe(pillWidth);
  const chat = panel.getByRole('navigation').getByRole('button', { name: 'Chat', exact: true });
  const [box, corner] = [await chat.boundingBox(), await hands.bounds()];
  // The box is measured in pixels of the page, the click in those of the screen, hence the factor.
  // It shows that the mouse still meets what is drawn under it.
  await hands.click({ x: corner.x + 100, y: corner.y + (Number(box?.y) + 17) * 1.25 });
  await expect.poll(() => chat.getAttribute('aria-current')).toBe('page');
  await hands.keys('ctrl+0');
  await expect.poll(() => panel.evaluate(() => innerWidth)).toBe(width);

  await hands.keys('ctrl+comma');
  // It hears no key before it has the focus
  await panel.locator('.kit-dialog:focus-within').waitFor();
  await hands.keys('Escape');
  await panel.locator('.kit-dialog').waitFor({ state: 'detached' });
});

it('opens the menu of a text by keys, which the text does not get meanwhile', async () => {
  await hands.activate();
  await hands.keys('ctrl+k');
  const field = panel.getByRole('combobox');
  await field.fill('Milk');
  // An open menu is one more div directly below the html element.
  const layers = () => panel.locator('html > div').count();
  const before = await layers();
  await hands.keys('shift+F10');
  await expect.poll(layers).toBe(before + 1);
  // These keys choose the entry that selects the whole text. Meanwhile the field must neither lose
  // its text nor act on them.
  await hands.keys('Up', 'Return');
  await expect.poll(() => panel.evaluate('getSelection().toString()')).toBe('Milk');
  await hands.keys('Escape');
  await field.waitFor({ state: 'detached' });
});

it('knows its shortcuts and those of a text on a keyboard without Latin letters', async () => {
  await desktop.run('setxkbmap', ['ru']);
  // Registered at once, so that the layout is also put back when the test fails; later tests press
  // keys by their Latin letters.
  onTestFinished(async () => void (await desktop.run('setxkbmap', ['us'])));
  const [a, k] = ['38', '45']; // by their places, as no key has these letters
  await hands.activate();
  await hands.keys(`ctrl+${k}`);
  const field = panel.getByRole('combobox');
  await field.fill('Milk');
  await hands.keys(`ctrl+${a}`);
  await expect.poll(() => panel.evaluate('getSelection().toString()')).toBe('Milk');
  await hands.keys('Escape');
  await field.waitFor({ state: 'detached' });
});

it.each(['ctrl+w', 'alt+F4'])('goes to the tray at %s, and comes back as it was', async (keys) => {
  const own = await hands.bounds();
  // The mark lives as long as the page does. A window that was closed and built anew would come
  // back without it.
  await panel.evaluate('window.stayed = true');
  await hands.activate();
  await hands.keys(keys);
  await expect.poll(isShown).toBe(false);
  // A second start ends by itself, and the running application shows its window again.
  await startApplication(desktop).ended();
  await expect.poll(isShown).toBe(true);
  await expect.poll(hands.bounds).toEqual(own);
  expect(await panel.evaluate('window.stayed')).toBe(true);
});

it('takes the focus from nothing when it is moved or closed by the mouse', async () => {
  const chat = panel.getByRole('button', { name: 'Chat', exact: true });
  const hasFocus = () => chat.evaluate((button) => button === document.activeElement);
  await chat.focus();
  // Neither the title nor the Close button may take the focus when pressed by mouse, so it must
  // still be on Chat when the window returns.
  await hands.click(await title());
  await hands.click(panel.getByRole('banner').getByRole('button', { name: 'Close' }));
  await expect.poll(isShown).toBe(false);
  await startApplication(desktop).ended();
  await expect.poll(isShown).toBe(true);
  expect(await hasFocus()).toBe(true);
});

it('takes a file from another program where its page wants one, and otherwise stays as it is', async () => {
  const folder = join(desktop.home, 'sounds');
  mkdirSync(folder);
  // So many that every row of the chooser is one
  for (let number = 0; number < 40; number++) writeFileSync(join(folder, `call ${number}.wav`), '');
  desktop.start('zenity', ['--file-selection', '--title=Sounds', `--filename=${folder}/call 0.wav`]);
  const chooser = await desktop.window('Sounds');
  await desktop.run('xdotool', ['windowactivate', '--sync', chooser]);
  // The chooser now covers only the right part of the panel, and the target at 500, 400 stays
  // free.
  await desktop.run('xdotool', ['windowmove', '--sync', chooser, '800', '100']);
  const { x, y } = await handsOn(desktop, chooser).bounds();
  // It reads the folder only once it is open
  const colours = () =>
    desktop.run('import', [
      '-window',
      'root',
      '-crop',
      `80x60+${x + 180}+${y + 170}`,
      '-format',
      '%k',
      'info:',
    ]);
  // Counts the colours in a piece of the file list: an empty area has few, drawn names have many.
  await expect.poll(async () => Number(await colours())).toBeGreaterThan(10);
  const [file, target] = [
    { x: x + 350, y: y + 200 },
    { x: 500, y: 400 },
  ];

  // Reports when the page has noticed the drag more than once, so that it is known to be over the
  // page.
  const isOver = () => untilTrue(panel, 'window.overs > 1');
  // Makes the page accept files. Cancelling dragover is what allows a drop, and the drop handler
  // keeps the path that the application gives for the file.
  await panel.evaluate(`window.overs = 0;
    addEventListener('dragover', () => { window.overs += 1; });
    document.ondragover = (event) => event.preventDefault();
    document.ondrop = (event) => { event.preventDefault(); window.dropped = orvane.getPathForFile(event.dataTransfer.files[0]); };
    undefined`);
  await hands.drag(file, target, isOver);
  await expect.poll(() => panel.evaluate('window.dropped')).toMatch(/\/sounds\/call \d+\.wav$/);

  // Now the page accepts nothing. A dragleave without a relatedTarget means that the drag has left
  // the page altogether, not just passed to another element. The closing undefined matters:
  // evaluate would otherwise wait for the promise before the drag has even begun.
  await panel.evaluate(`window.overs = 0;
    document.ondragover = document.ondrop = null;
    window.refused = new Promise((resolve) => addEventListener('dragleave', (event) => event.relatedTarget || resolve(true)));
    undefined`);
  await desktop.run('xdotool', ['windowactivate', '--sync', chooser]);
  await hands.drag({ ...file, y: file.y + 100 }, target, isOver);
  // Waits for the promise from above. Had the page been replaced by the file, the value would be
  // gone with it.
  expect(await panel.evaluate('window.refused')).toBe(true);
  // The panel and the pill, and no further window for the file.
  expect(panel.context().pages()).toHaveLength(2);
});
