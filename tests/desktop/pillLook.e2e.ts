/*
 * Checks the pill by what the X server really shows: pixels cut out of screenshots, and the size
 * and shape that xwininfo reports for its window. The tests share one desktop and application,
 * with the pill at its first place, since the pixel positions are fixed. The last test takes away
 * the compositor and replaces the window manager, then starts a compositor again, and compares a
 * pixel beside the pill with the bare desktop after each change.
 */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { cutOut } from '../../src/shell/bitmap.ts';
import type { Rect } from '../../src/shell/index.ts';
import { decodePng } from '../../src/shell/png.ts';
import { type Hands, handsOn } from './hands.ts';
import { launchOrvane, type Orvane } from './orvane.ts';
import { startVirtualDesktop, type VirtualDesktop } from './virtualDesktop.ts';

/** On a display of 1600 by 900. */
const WAVEFORM = { x: 1516, y: 854, width: 56, height: 24 };
/** In the pill's window, where it shows nothing. */
const BESIDE = { x: 1400, y: 790, width: 1, height: 1 };
let desktop: VirtualDesktop;
let application: Orvane;
let hands: Hands;

beforeAll(async () => {
  desktop = await startVirtualDesktop({ sound: true });
  application = await launchOrvane(desktop);
  hands = handsOn(desktop, await desktop.window('orvane-pill'));
});
afterAll(async () => {
  await application?.quit();
  await desktop?.stop();
});

/**
 * Gives the raw bytes of one part of the screen, four to a pixel. Each call overwrites the same
 * picture file, so two calls must not run at once.
 */
async function seen(part: Rect): Promise<Buffer> {
  const path = join(desktop.home, 'screen.png');
  await desktop.screenshot(path);
  return cutOut(decodePng(await readFile(path)), part).bgra;
}

/** How many rows of pixels the waveform takes. */
async function waveformHeight(): Promise<number> {
  const bgra = await seen(WAVEFORM);
  const rowBytes = WAVEFORM.width * 4;
  // One byte below 128 in any channel makes a row count as dark. A row takes 56 * 4 = 224 bytes,
  // so row 2 is bytes 448 to 671.
  const isDark = (row: number) =>
    bgra.subarray(row * rowBytes, (row + 1) * rowBytes).some((value) => value < 128);
  return Array.from({ length: WAVEFORM.height }, (_, row) => row).filter(isDark).length;
}

it('shows a voice as a waveform, and silence as a line', async () => {
  const voice = join(desktop.home, 'voice.wav');
  await desktop.run('sox', ['-n', '-r', '16000', voice, 'synth', '8', 'sine', '300', 'vol', '0.5']);
  await desktop.key('F8');
  await application.waitFor('Recording started');
  await expect.poll(waveformHeight).toBe(4);
  // Not awaited yet, because the height has to be read while the tone of 8 seconds is still
  // playing.
  const speaking = desktop.speak(voice);
  await expect.poll(waveformHeight).toBe(22);
  await speaking;
  await expect.poll(waveformHeight).toBe(4);
  await application.cancel();
  await application.untilIdle();
});

it('closes its menu at a click into another program', async () => {
  const windowSize = async () =>
    (await desktop.run('xwininfo', ['-id', hands.window])).match(/geometry (\d+x\d+)/)?.[1];
  await expect.poll(windowSize).toBe('208x120');
  const pill = await application.window('pill');
  await hands.click(pill.getByRole('button'), { button: 3 });
  await expect.poll(windowSize).toBe('240x280');
  // Presses elsewhere are heard once the whole window takes the pointer
  await hands.pointAt(pill.getByRole('menuitem').first());
  await hands.click({ x: 400, y: 400 });
  await expect.poll(windowSize).toBe('208x120');
});

it('covers nothing beside the pill, also while the desktop shows no see-through windows', async () => {
  const isCut = async () =>
    !(await desktop.run('xwininfo', ['-id', hands.window, '-shape'])).includes('No window shape');
  // The pill's window begins at x 1388, so 1300 lies outside it and 1400 inside. The test needs a
  // desktop that has the same colour at both places.
  const background = await seen({ ...BESIDE, x: 1300 });
  expect(await isCut()).toBe(false);
  // Its window has just shrunk, and shows the old picture until the page has drawn
  await expect.poll(() => seen(BESIDE)).toEqual(background);
  // Limited to children of this test process, so that a picom of another desktop on the same
  // machine keeps running.
  await desktop.run('pkill', ['-x', '-P', `${process.pid}`, 'picom']);
  await expect.poll(isCut).toBe(true);
  // The window manager cuts the frame after it
  await expect.poll(() => seen(BESIDE)).toEqual(background);
  const manager = () => desktop.run('xprop', ['-root', '_OPENBOX_PID']);
  const before = await manager();
  desktop.start('openbox', ['--replace']);
  // While one manager hands over to the other the property may be missing, which xprop reports as
  // "no such". Both that answer and the old number mean that the new manager is not ready yet.
  await expect.poll(manager).not.toBeOneOf([before, expect.stringContaining('no such')]);
  await expect.poll(() => seen(BESIDE)).toEqual(background);
  desktop.start('picom', ['--backend', 'xrender', '--config', '/dev/null']);
  await expect.poll(isCut).toBe(false);
  await expect.poll(() => seen(BESIDE)).toEqual(background);
});
