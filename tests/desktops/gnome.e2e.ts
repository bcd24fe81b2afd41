import { expect, it, onTestFinished } from 'vitest';
import { launchOrvane } from '../desktop/orvane.ts';
import { startGnome } from './gnome.ts';
import { takeMainRoads } from './mainRoads.ts';

takeMainRoads(startGnome);

it('shows the pill on the monitor where the user works', async () => {
  const desktop = await startGnome({ monitors: 2 });
  onTestFinished(() => desktop.stop());
  const orvane = await launchOrvane(desktop);
  onTestFinished(async () => void (await orvane.quit()));
  await orvane.waitFor('Press F8 to dictate');
  const pill = await orvane.window('pill');
  // GNOME takes up a shortcut a moment after it was set, and Escape is one only during a recording
  const untilTakenUp = (key: string) => expect.poll(() => desktop.hasShortcut(key)).toBe(true);
  for (const [pointer, monitor] of [
    [2400, 1],
    [500, 0],
  ] as const) {
    await untilTakenUp('F8');
    await desktop.click(pointer, 400);
    await desktop.key('F8');
    await expect.poll(() => pill.evaluate(() => Math.floor(screenX / 1600))).toBe(monitor);
    await untilTakenUp('Escape');
    await orvane.cancel();
    await orvane.untilIdle();
  }
});
