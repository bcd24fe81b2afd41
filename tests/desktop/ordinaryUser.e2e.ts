// The other desktop tests may run as root, for whom the browser dresses its windows differently.
import { spawnSync } from 'node:child_process';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { handsOn } from './hands.ts';
import { launchOrvane, type Orvane } from './orvane.ts';
import { startVirtualDesktop, type VirtualDesktop } from './virtualDesktop.ts';

const NOBODY = 65_534;
const isRoot = process.getuid?.() === 0;
/**
 * With `-p` Node.js has no script path, so `process.argv[1]` is the folder itself. A user who may
 * not read it makes the call throw and the status differ from 0.
 */
const LIST_SOURCES = ['-p', 'fs.readdirSync(process.argv[1])', import.meta.dirname];
/** The sources, or Node.js, may lie where only root can read them. */
const canRead =
  !isRoot || spawnSync(process.execPath, LIST_SOURCES, { uid: NOBODY, gid: NOBODY }).status === 0;
let desktop: VirtualDesktop;
let orvane: Orvane;

beforeAll(async () => {
  // Leaves `desktop` and `orvane` unset, which is why `afterAll` asks with `?.`.
  if (!canRead) return;
  if (isRoot) {
    // The user goes last: without root's rights the process could no longer change its groups.
    // Nothing here gets root back, so the desktop and the application start afterwards and inherit
    // the ordinary user.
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
  const hands = handsOn(desktop, await desktop.window('orvane-pill'));
  const pill = await orvane.window('pill');
  // The page only tells where the button is; the click itself goes through the desktop.
  await hands.click(pill.getByRole('button', { name: 'F8' }));
  await orvane.waitFor('Recording started');
  await orvane.untilRecorded();
  await hands.click(pill.getByRole('button', { name: 'Recording...' }));
  await orvane.waitFor('Recording stopped');
});
