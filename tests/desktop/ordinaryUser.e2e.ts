// The other desktop tests may run as root, for whom the browser dresses its windows differently.
import { spawnSync } from 'node:child_process';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { launchOrvane, type Orvane } from './orvane.ts';
import { startVirtualDesktop, type VirtualDesktop } from './virtualDesktop.ts';

const NOBODY = 65_534;
/** Where the pill stands on a display of 1600 by 900. */
const PILL = ['1564', '864'];
const isRoot = process.getuid?.() === 0;
const LIST_SOURCES = ['-p', 'fs.readdirSync(process.argv[1])', import.meta.dirname];
/** The sources, or Node.js, may lie where only root can read them. */
const canRead =
  !isRoot || spawnSync(process.execPath, LIST_SOURCES, { uid: NOBODY, gid: NOBODY }).status === 0;
let desktop: VirtualDesktop;
let orvane: Orvane;

beforeAll(async () => {
  if (!canRead) return;
  if (isRoot) {
    process.setgroups?.([]);
    process.setgid?.(NOBODY);
    process.setuid?.(NOBODY);
  }
  desktop = await startVirtualDesktop({ sound: true });
  orvane = await launchOrvane(desktop);
});
afterAll(async () => {
  await orvane?.quit();
  await desktop?.stop();
});

it.runIf(canRead)('takes clicks on the pill from a user who is not root', async () => {
  expect(process.getuid?.()).not.toBe(0);
  await desktop.window('Voice Recorder');
  await desktop.run('xdotool', ['mousemove', ...PILL, 'click', '1']);
  await orvane.waitFor('Recording started');
  await desktop.run('xdotool', ['click', '1']);
  await orvane.waitFor('Recording stopped');
});
