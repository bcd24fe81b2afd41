// The installed package, without Node.js or a browser of the system's. `installInDebian13` comes first.
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { delay } from '../../src/shared/async/delay.ts';
import { openTextField } from '../desktop/openTextField.ts';
import { launchOrvane, type Orvane } from '../desktop/orvane.ts';
import { startVirtualDesktop, type VirtualDesktop } from '../desktop/virtualDesktop.ts';
import { realModels } from '../realModels.ts';
import { becomeUser } from './becomeUser.ts';

/**
 * Without this system, or without the real models, the tests here are skipped.
 */
const SYSTEM = '/var/cache/orvane-tests/plain-debian-13';
const inThisFolder = (name: string) => new URL(name, import.meta.url).pathname;
/** From its entry among the applications. */
const START = [inThisFolder('asUser'), SYSTEM, 'sh', '-c'];
/**
 * Takes the command from the `Exec=` line of the installed entry, so a wrong entry fails the tests
 * too. `exec` puts the application in the shell's place. The `sh` passed after this at the launch
 * becomes `$0`, which leaves `$@` for the real arguments.
 */
const FROM_ENTRY =
  'eval "exec $(sed -n s/^Exec=//p /usr/share/applications/ai.marrowfin.Orvane.desktop) \\"\\$@\\""';
const ENTRY = 'share/applications/ai.marrowfin.Orvane.desktop';
/** As the sources write it. */
const HIDING_ENTRY = `/root/.local/${ENTRY}`;
/**
 * Copies the entry to root's own folder, where it takes precedence over the package's, with a
 * command that leads nowhere. It must stay free of single quotes, because the test wraps it in
 * them for `sh -c`.
 */
const HIDE_ENTRY = `install -D /usr/${ENTRY} ${HIDING_ENTRY} && sed -i s:/usr/.*orvane:/gone/scripts/start: ${HIDING_ENTRY}`;
const GREETING = 'Good morning everybody.';
const LONGER_THAN_IT_WAITS_MS = 15_000;
let desktop: VirtualDesktop;
let orvane: Orvane;
let greeting: string;
let asRoot: (command: string) => Promise<void>;

beforeAll(async () => {
  // First of all, since it gives up root for this process: the desktop and Orvane then start
  // without those rights, and only `asRoot` still has them.
  const run = becomeUser();
  asRoot = (command) => run(`${inThisFolder('asRoot')} ${SYSTEM} ${command}`);
  desktop = await startVirtualDesktop({ sound: true });
  const models = join(desktop.home, '.cache/orvane');
  await desktop.run('mkdir', ['-p', models]);
  await desktop.run('cp', ['-r', '--no-preserve=mode', join(realModels ?? '', 'whisper-models'), models]);
  greeting = join(desktop.home, 'greeting.wav');
  await desktop.run('flite', ['-voice', 'rms', '-t', GREETING, '-o', greeting]);
  orvane = await launchOrvane(desktop, { command: [...START, FROM_ENTRY, 'sh'], panel: true });
});
afterAll(async () => {
  await orvane?.quit();
  await desktop?.stop();
});

const canRun = existsSync(SYSTEM) && realModels;

it.runIf(canRun)('puts what a user says into another program', async () => {
  const closeField = await openTextField(desktop);
  // `say` is awaited first, and its answer tells from where in the log to search.
  await orvane.waitFor('Paste successful', await orvane.say(greeting));
  expect(await closeField()).toMatch(/good morning/i);
  expect(orvane.log).toMatch(/\/usr\/lib\/orvane\/running\/\w+\/resources\/bin\/whisper-server/);
});

it.runIf(canRun)(
  'stays whole while another version is installed, and gives way to it afterwards',
  async () => {
    const panel = await orvane.window('control-panel');
    const closeField = await openTextField(desktop);
    // Taken before the key. The log may still hold the `Paste successful` of the test before,
    // which must not satisfy the wait below.
    const from = orvane.log.length;
    await desktop.key('F8');
    // The package is replaced only once a recording runs, so the old version has work to finish.
    await orvane.waitFor('started with microphone', from);
    await asRoot(`sh -c '${HIDE_ENTRY}'`);
    // Whoever reads along isn't held up until the old version ends
    await asRoot('dpkg --install /var/cache/next.deb | cat');
    // Installing the new package must have removed the entry that hid its own.
    await asRoot(`test ! -e ${HIDING_ENTRY}`);
    // The page is opened after the installation, so whatever it loads late must still be found by
    // the old version.
    await panel.getByRole('button', { name: 'Settings', exact: true }).click();
    await panel.getByRole('heading', { name: 'Settings' }).waitFor();
    const bringUp = async (name: string) =>
      void (await desktop.run('xdotool', ['windowactivate', '--sync', await desktop.window(name)]));
    // The text field has to be in front again before the text is pasted.
    await bringUp('zenity');
    await desktop.speak(greeting);
    await orvane.untilRecorded();
    await desktop.key('F8');
    await orvane.waitFor('Paste successful', from);

    // Whoever works in its window isn't interrupted
    await bringUp('orvane-control-panel');
    await delay(LONGER_THAN_IT_WAITS_MS);
    // No exit code means that the old version still runs, although it has had time to give way
    // while its window was in front.
    expect(orvane.process.exitCode).toBe(null);
    await bringUp('zenity');

    // With another window in front it ends by itself. A control panel found after that belongs to
    // the new version.
    expect(await orvane.ended()).toBe(0);
    await desktop.window('orvane-control-panel');
    // Whoever goes on writing there isn't disturbed
    await desktop.run('xdotool', ['type', ' Bye.']);
    // The field isn't brought up again before typing, so `Bye.` lands here only if the new window
    // left the focus alone.
    expect(await closeField()).toMatch(/good morning.* bye\./i);
  },
);

// Has to stay last, as it takes away what the other tests run.
it.runIf(canRun)('ends when it is removed', async () => {
  await asRoot('apt-get remove -q -y orvane');
  expect(existsSync(join(SYSTEM, 'usr/lib/orvane'))).toBe(false);
  // `xdotool search` fails when it finds nothing, so the rejection means that no window is left.
  await expect(desktop.run('xdotool', ['search', 'orvane'])).rejects.toThrow();
});
