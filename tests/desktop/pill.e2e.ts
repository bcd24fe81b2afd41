/*
 * Drives the pill with real pointer and key events, sent by xdotool to a virtual desktop, and
 * judges the outcome by the window's bounds, the application's log and its database. The tests
 * share one running application and build on one another in order. The drag leaves the pointer on
 * the moved pill, the clicks after it rely on that place, and the last test counts the recordings
 * logged so far.
 */
import { afterAll, beforeAll, expect, it } from 'vitest';
import { type Hands, handsOn } from './hands.ts';
import { onSmallRecogniser } from './meetingRecorder.ts';
import { launchOrvane, type Orvane } from './orvane.ts';
import { startVirtualDesktop, type VirtualDesktop } from './virtualDesktop.ts';

/** Where the pill stands on a display of 1600 by 900. */
const PILL = { x: 1564, y: 864 };
let desktop: VirtualDesktop;
let application: Orvane;
let hands: Hands;

beforeAll(async () => {
  desktop = await startVirtualDesktop({ sound: true });
  application = await launchOrvane(desktop, await onSmallRecogniser(desktop));
  hands = handsOn(desktop, await desktop.window('orvane-pill'));
});
afterAll(async () => {
  await application?.quit();
  await desktop?.stop();
});

const pointer = (...steps: Array<string | number>) => desktop.run('xdotool', steps.map(String));
/**
 * Gives undefined when xdotool names no window. Polling this until it changes shows that the pill
 * has begun to take the pointer.
 */
const windowUnderPointer = async () => /window:\d+/.exec(await pointer('getmouselocation'))?.[0];

it('is moved by a drag, which starts no dictation', async () => {
  const dragged = (await application.window('pill')).locator('[data-dragging]');
  const bareDesktop = await windowUnderPointer();
  await pointer('mousemove', PILL.x, PILL.y);
  await expect.poll(windowUnderPointer).not.toBe(bareDesktop);
  await pointer('mousedown', 1);
  await dragged.waitFor();
  await application.bridge.getMainWindowHorizontalDirection(); // answered once the window follows the pointer
  for (const share of [0.2, 0.5, 1]) {
    await pointer('mousemove', PILL.x - 300 * share, PILL.y - 300 * share);
  }
  // The window keeps its distance to the pointer. The pointer ends at 1564 - 300 = 1264 and 864 -
  // 300 = 564, and the window's corner stays 176 to the left of it and 88 above, which gives 1088
  // and 476.
  await expect.poll(hands.bounds).toMatchObject({ x: 1088, y: 476 });
  await pointer('mouseup', 1);
  await dragged.waitFor({ state: 'detached' });
  expect(application.log).not.toContain('Recording started');
});

it('starts a dictation with a click or two, and ends it with another, without moving the pointer', async () => {
  // The second press comes 100 ms after the first and must not end the dictation that the first
  // began. No position is given, so the pointer stays where the drag left it.
  await pointer('click', '--repeat', 2, '--delay', 100, 1);
  await application.waitFor('Recording started');
  await application.untilRecorded();
  await pointer('click', 1);
  await application.waitFor('Recording stopped');
  await application.untilIdle();
});

it('forgets a dictation at Escape, and goes away when its menu is told to hide it', async () => {
  await desktop.key('F8');
  // Splitting gives one part more than there are matches, so 3 parts mean two recordings: the one
  // of the test before and this one.
  await expect.poll(() => application.log.split('Recording started').length).toBe(3);
  await application.cancel();
  await application.untilIdle();
  expect(application.rows("SELECT text FROM transcriptions WHERE status <> 'discarded'")).toEqual([]);
  // The notices leave first, and the pill comes back after them
  await expect.poll(hands.bounds).toMatchObject({ width: 208 });
  const page = await application.window('pill');
  await hands.click(page.getByRole('button', { name: 'F8' }), { button: 3 });
  await hands.click(page.getByRole('menuitem', { name: 'Hide for now' }));
  await expect.poll(() => desktop.run('xwininfo', ['-id', hands.window])).not.toContain('IsViewable');
});
