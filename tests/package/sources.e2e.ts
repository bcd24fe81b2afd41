// Somebody who has only these sources, and a Debian 13 with its own Node.js, npm and git.
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { startWithCommand } from '../desktop/application.ts';
import { openTextField } from '../desktop/openTextField.ts';
import { launchOrvane } from '../desktop/orvane.ts';
import { startVirtualDesktop } from '../desktop/virtualDesktop.ts';
import { becomeUser } from './becomeUser.ts';

/**
 * Laid afresh by the test and deleted after it, so nothing fetched by an earlier run can hide a
 * missing requirement.
 */
const SYSTEM = '/var/cache/orvane-tests/new-debian-13';
const inThisFolder = (name: string) => new URL(name, import.meta.url).pathname;
/** It fetches and compiles all that is missing. */
const FIRST_START_MS = 1_200_000;

it('names all that is missing in one command, then builds Orvane, which writes what is said', {
  timeout: 2 * FIRST_START_MS,
}, async () => {
  // This process loses root here. Everything started later runs as a plain user, except what goes
  // through `asRoot`.
  const asRoot = becomeUser();
  await asRoot(`${inThisFolder('layNewDebian13')} ${SYSTEM}`);
  onTestFinished(() => asRoot(`rm -rf ${SYSTEM}`));
  const desktop = await startVirtualDesktop({ sound: true });
  onTestFinished(() => desktop.stop());
  const checkout = join(desktop.home, 'orvane');
  // What a build or an installation makes. If it came along, the start could succeed without
  // making it.
  const notCommitted = [
    '.git',
    'node_modules',
    'tests/servers/providers/node_modules',
    'dist',
    'build',
    ...['bin', 'cli', 'notices'].map((name) => `resources/${name}`),
  ];
  // The archive is made of `.`, so `./build` matches only the folder at the top. A bare `build`
  // would leave out those further down as well.
  const leaveOut = notCommitted.map((path) => `--exclude=./${path}`).join(' ');
  await desktop.run('mkdir', [checkout]);
  // The path is handed over as `$0`, outside the script's text, so it needs no escaping there.
  await desktop.run('sh', ['-c', `tar -c ${leaveOut} . | tar -x -C "$0"`, checkout]);
  // The new system has a npm of its own, and learns from this one only whom to trust on the way to the registry
  for (const name of Object.keys(desktop.env)) if (name.startsWith('npm_')) delete desktop.env[name];
  // The file is copied into the home folder, and the variable must then name the copy.
  const { NODE_EXTRA_CA_CERTS: authorities } = desktop.env;
  if (authorities) {
    await desktop.run('cp', [authorities, join(desktop.home, 'authorities.pem')]);
    desktop.env.NODE_EXTRA_CA_CERTS = join(desktop.home, 'authorities.pem');
  }

  const command = [inThisFolder('asUser'), SYSTEM, `${checkout}/scripts/start`];
  const start = startWithCommand(command);
  const refused = start(desktop);
  // The bare system lacks what the build needs, so the first start has to refuse. The log is the
  // message if it doesn't.
  expect(await refused.ended(), refused.log).toBe(1);
  // Finds the advised command by its indent of two spaces. If there is none, `expect.unreachable`
  // throws, so the empty default isn't used.
  const [, advice = ''] = /^ {2}sudo (.*)$/m.exec(refused.log) ?? expect.unreachable(refused.log);
  // The match has already dropped the first `sudo`, and this drops one more: `sudo a && sudo b`
  // becomes `a && b`. A third would stay in.
  await asRoot(`${inThisFolder('asRoot')} ${SYSTEM} sh -c '${advice.replace('sudo ', '')}'`);

  const first = start(desktop, ['--hidden']);
  await vi.waitUntil(
    () => {
      // A throw ends `waitUntil` at once, so a failed build shows its log without using up the
      // twenty minutes.
      expect(first.process.exitCode, first.log).toBe(null);
      return first.log.includes('Orvane has started');
    },
    { timeout: FIRST_START_MS, interval: 1000 },
  );
  await first.quit();
  // Older npm runs every package's install script, that for graphics cards too
  const runtime = readdirSync(join(checkout, 'node_modules/onnxruntime-node/bin'), { recursive: true });
  expect(runtime.map(String).filter((file) => /providers_(cuda|tensorrt)/.test(file))).toEqual([]);

  const greeting = join(desktop.home, 'greeting.wav');
  await desktop.run('flite', ['-voice', 'rms', '-t', 'Good morning everybody.', '-o', greeting]);
  const orvane = await launchOrvane(desktop, { command });
  onTestFinished(async () => void (await orvane.quit()));
  const closeField = await openTextField(desktop);
  await orvane.waitFor('Paste successful', await orvane.say(greeting));
  const written = await closeField();
  // Any word will do here. What matters is the next check: the history holds this one dictation,
  // exactly as the field got it.
  expect(written).toMatch(/\w+/);
  await expect.poll(() => orvane.rows('SELECT text FROM transcriptions')).toEqual([{ text: written }]);
});
