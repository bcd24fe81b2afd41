import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { startApplication } from './application.ts';
import { launchOrvane, userDataOf } from './orvane.ts';
import { startVirtualDesktop, type VirtualDesktop } from './virtualDesktop.ts';

let desktop: VirtualDesktop;
beforeAll(async () => {
  desktop = await startVirtualDesktop();
});
afterAll(() => desktop?.stop());

it('opens no port to its windows unless it is asked to', async () => {
  const application = startApplication(desktop, ['--hidden']);
  await application.waitFor('Orvane has started');
  expect(existsSync(join(userDataOf(desktop), 'browser/DevToolsActivePort'))).toBe(false);
  await application.quit();
});

it('starts with the settings that were chosen before, and answers its windows', async () => {
  const orvane = await launchOrvane(desktop, { settings: { theme: 'dark' } });
  const pill = await orvane.window('pill');
  expect(await pill.evaluate(() => document.documentElement.className)).toContain('dark');
  await orvane.bridge.saveNote('Plan', 'Buy milk');
  expect(orvane.rows('SELECT title FROM notes')).toEqual([{ title: 'Plan' }]);
  await orvane.quit();
});
