// The installed package, without Node.js or a browser of the system's. `installInDebian13` comes first.
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { openTextField } from '../desktop/openTextField.ts';
import { launchOrvane, type Orvane } from '../desktop/orvane.ts';
import { startVirtualDesktop, type VirtualDesktop } from '../desktop/virtualDesktop.ts';
import { realModels } from '../realModels.ts';

const SYSTEM = '/var/cache/orvane-tests/plain-debian-13';
const START = new URL('fromItsEntry', import.meta.url).pathname;
const NOBODY = 65_534;
const GREETING = 'Good morning everybody.';
let desktop: VirtualDesktop;
let orvane: Orvane;

beforeAll(async () => {
  if (process.getuid?.() === 0) {
    process.setgroups?.([]);
    process.setgid?.(NOBODY);
    process.setuid?.(NOBODY);
  }
  desktop = await startVirtualDesktop({ sound: true });
  const models = join(desktop.home, '.cache/orvane');
  await desktop.run('mkdir', ['-p', models]);
  await desktop.run('cp', ['-r', '--no-preserve=mode', join(realModels ?? '', 'whisper-models'), models]);
  orvane = await launchOrvane(desktop, { command: [START, SYSTEM] });
});
afterAll(async () => {
  await orvane?.quit();
  await desktop?.stop();
});

it.runIf(existsSync(SYSTEM) && realModels)('puts what a user says into another program', async () => {
  const greeting = join(desktop.home, 'greeting.wav');
  await desktop.run('flite', ['-voice', 'rms', '-t', GREETING, '-o', greeting]);
  const closeField = await openTextField(desktop);
  await orvane.waitFor('Paste successful', await orvane.say(greeting));
  expect(await closeField()).toMatch(/good morning/i);
  expect(orvane.log).toContain('/usr/lib/orvane/resources/bin/whisper-server');
});
