import { afterAll, beforeAll, expect, test } from 'vitest';
import { startVirtualDesktop, type VirtualDesktop } from '../../../../tests/desktop/virtualDesktop.ts';
import { silentLogger } from '../../../shared/logger.ts';
import { followScreenLock } from './followScreenLock.ts';

let desktop: VirtualDesktop;
beforeAll(async () => {
  desktop = await startVirtualDesktop({ compositor: false });
});
afterAll(() => desktop?.stop());

test.each(['cinnamon', 'freedesktop'])('hears %s lock and unlock the screen', async (name) => {
  const heard: boolean[] = [];
  const needs = {
    platform: 'linux',
    environment: desktop.env,
    translate: String,
    logger: silentLogger,
  } as const;
  const stop = followScreenLock(needs, (isLocked) => heard.push(isLocked));
  const change = (isActive: boolean) =>
    desktop.run('dbus-send', [
      '--session',
      `/org/${name}/ScreenSaver`,
      `org.${name}.ScreenSaver.ActiveChanged`,
      `boolean:${isActive}`,
    ]);
  // It may not listen yet
  await expect.poll(() => change(true).then(() => heard)).toContain(true);
  await change(false);
  await expect.poll(() => heard.at(-1)).toBe(false);
  stop();
});
