/*
 * Opens each scene in light colours in one studio, shared on a single virtual desktop, and checks
 * that the error text shows only where it belongs and that the accessibility check returns an
 * empty list.
 */
import { afterAll, beforeAll, expect, it } from 'vitest';
import { SCENES } from '../pictures/scenes.ts';
import { accessibilityFaults, openStudio } from '../pictures/studio.ts';
import { startVirtualDesktop, type VirtualDesktop } from './virtualDesktop.ts';

let desktop: VirtualDesktop;
let studio: Awaited<ReturnType<typeof openStudio>>;

beforeAll(async () => {
  desktop = await startVirtualDesktop({ sound: true });
  studio = await openStudio(desktop);
});
afterAll(async () => {
  await studio?.orvane.quit();
  await desktop?.stop();
});

it.each(SCENES)('$name shows, and is within reach of a screen reader', async (scene) => {
  const page = await studio.show(scene, 'light');
  // A count of 0 catches a view that quietly fell back to the error text.
  expect(await page.getByText('An unexpected error occurred').count()).toBe(
    scene.name === 'error-screen' ? 1 : 0,
  );
  expect(await accessibilityFaults(page)).toEqual([]);
});
