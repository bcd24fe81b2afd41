// The installed package, without Node.js or a browser of the system's. `installInDebian13` comes first.
import { spawn } from 'node:child_process';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { openTextField } from '../desktop/openTextField.ts';
import { launchOrvane, type Orvane } from '../desktop/orvane.ts';
import { startVirtualDesktop, type VirtualDesktop } from '../desktop/virtualDesktop.ts';
import { realModels } from '../realModels.ts';

const SYSTEM = '/var/cache/orvane-tests/plain-debian-13';
const inThisFolder = (name: string) => new URL(name, import.meta.url).pathname;
const NOBODY = 65_534;
const GREETING = 'Good morning everybody.';
let desktop: VirtualDesktop;
let orvane: Orvane;
let greeting: string;
let asRoot: (command: string) => Promise<void>;

/** Keeps one process with the rights that this one gives away. */
function keepRoot(): typeof asRoot {
  const shell = spawn('sh', { stdio: ['pipe', 'pipe', 'inherit'] });
  const lines = createInterface(shell.stdout)[Symbol.asyncIterator]();
  return async (command) => {
    shell.stdin.write(`${inThisFolder('asRoot')} ${command} >&2; echo $?\n`);
    expect((await lines.next()).value).toBe('0');
  };
}

beforeAll(async () => {
  asRoot = keepRoot();
  if (process.getuid?.() === 0) {
    process.setgroups?.([]);
    process.setgid?.(NOBODY);
    process.setuid?.(NOBODY);
  }
  desktop = await startVirtualDesktop({ sound: true });
  const models = join(desktop.home, '.cache/orvane');
  await desktop.run('mkdir', ['-p', models]);
  await desktop.run('cp', ['-r', '--no-preserve=mode', join(realModels ?? '', 'whisper-models'), models]);
  greeting = join(desktop.home, 'greeting.wav');
  await desktop.run('flite', ['-voice', 'rms', '-t', GREETING, '-o', greeting]);
  orvane = await launchOrvane(desktop, { command: [inThisFolder('fromItsEntry'), SYSTEM], panel: true });
});
afterAll(async () => {
  await orvane?.quit();
  await desktop?.stop();
});

const canRun = existsSync(SYSTEM) && realModels;

it.runIf(canRun)('puts what a user says into another program', async () => {
  const closeField = await openTextField(desktop);
  await orvane.waitFor('Paste successful', await orvane.say(greeting));
  expect(await closeField()).toMatch(/good morning/i);
  expect(orvane.log).toMatch(/\/usr\/lib\/orvane\/running\/\w+\/resources\/bin\/whisper-server/);
});

it.runIf(canRun)(
  'stays whole while another version is installed, and gives way to it afterwards',
  async () => {
    const panel = await orvane.window('control-panel');
    const closeField = await openTextField(desktop);
    const from = orvane.log.length;
    await desktop.key('F8');
    await orvane.waitFor('started with microphone', from);
    await asRoot('apt-get install -q -y --no-install-recommends /var/cache/next.deb');
    await panel.getByRole('button', { name: 'Settings', exact: true }).click();
    await panel.getByRole('heading', { name: 'Settings' }).waitFor();
    await desktop.run('xdotool', ['windowactivate', '--sync', await desktop.window('zenity')]);
    await desktop.speak(greeting);
    await orvane.untilRecorded();
    await desktop.key('F8');
    await orvane.waitFor('Paste successful', from);

    expect(await orvane.ended()).toBe(0);
    await desktop.window('orvane-control-panel');
    // Whoever goes on writing there isn't disturbed
    await desktop.run('xdotool', ['type', ' Bye.']);
    expect(await closeField()).toMatch(/good morning.* bye\./i);
  },
);

it.runIf(canRun)('ends when it is removed', async () => {
  await asRoot('apt-get remove -q -y orvane');
  expect(existsSync(join(SYSTEM, 'usr/lib/orvane'))).toBe(false);
  await expect(desktop.run('xdotool', ['search', 'orvane'])).rejects.toThrow();
});
