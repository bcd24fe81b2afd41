// What may happen to a dictation on a real desktop: nothing said is lost, and nothing else is delivered.
import { readdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, expect, it } from 'vitest';
import { delay } from '../../src/shared/async/delay.ts';
import { endRunning } from './application.ts';
import { openTextField } from './openTextField.ts';
import { type LaunchOptions, launchOrvane, type Orvane } from './orvane.ts';
import { unlockKeyring } from './unlockKeyring.ts';
import { startVirtualDesktop, type VirtualDesktop } from './virtualDesktop.ts';

const GREETING = 'Good morning everybody.';
const HOLD_UNAVAILABLE = 'Hold to dictate stopped working';
let desktop: VirtualDesktop;
let orvane: Orvane;

const sound = (name: string) => join(desktop.home, `${name}.wav`);
/**
 * Replaces `orvane`, which the helpers here read when they are called, so they follow the
 * application that was started last.
 */
const launch = async (options: LaunchOptions = {}) => {
  orvane = await launchOrvane(desktop, { script: true, ...options });
};
const unfinished = () => readdirSync(join(orvane.userData, 'unfinished-recordings'));
const recordingsInHistory = () => orvane.rows('SELECT id FROM transcriptions WHERE has_audio').length;
/**
 * The pattern has to be followed by this application's own browser folder, which spares other
 * browsers. The `--` is needed because a pattern may itself begin with hyphens.
 */
const killChildren = (commandLine: string) =>
  desktop.run('pkill', ['-KILL', '-f', '--', `${commandLine}.*${orvane.userData}/browser`]);

/**
 * The place in the log is taken before the press, so that the start of an earlier recording
 * doesn't count. Callers get it back to look for what becomes of this recording.
 */
async function startRecording(press = () => desktop.key('F8')): Promise<number> {
  const from = orvane.log.length;
  await press();
  await orvane.waitFor('Recording started', from);
  return from;
}

/**
 * A file belongs to a row when its name ends with the row's client id. Without a match the answer
 * is undefined, which `secondsIn` turns into the folder itself and so into 0 seconds.
 */
function latestRecording(): string | undefined {
  const [row] = orvane.rows<{ owner: string }>(
    'SELECT client_transcription_id AS owner FROM transcriptions ORDER BY id DESC LIMIT 1',
  );
  return readdirSync(join(orvane.userData, 'audio')).find((name) => name.endsWith(`-${row?.owner}.webm`));
}

/**
 * Decodes to one channel of 8000 one-byte samples a second, so 12000 bytes are 1.5 seconds. What
 * can't be decoded counts as 0, because the shell reports the result of `wc` and not that of
 * ffmpeg. The path is passed as `$1`, so the shell doesn't interpret what is in it.
 */
async function secondsIn(folder: string, file = ''): Promise<number> {
  const decode = 'ffmpeg -v quiet -i "$1" -ac 1 -ar 8000 -f u8 - | wc -c';
  return Number(await desktop.run('sh', ['-c', decode, 'sh', join(orvane.userData, folder, file)])) / 8000;
}

beforeAll(async () => {
  desktop = await startVirtualDesktop({ sound: true });
  await desktop.run('flite', ['-voice', 'rms', '-t', GREETING, '-o', sound('greeting')]);
  await desktop.run('flite', ['-voice', 'rms', '-t', 'The weather is fine today.', '-o', sound('radio')]);
});
afterEach(async () => {
  await orvane?.quit();
  // It starts again by itself when its browser has ended
  await endRunning(desktop);
  // A saved hotkey would hold over the one that the next test starts with
  rmSync(join(orvane.userData, '.env'), { force: true });
});
afterAll(() => desktop?.stop());

/**
 * Each settles when the blow has been dealt. The pattern for the browser begins at the start of
 * the command line and wants the data folder as first argument, which the browser's child
 * processes don't have; the page is found by its renderer type.
 */
const endings: Record<string, () => Promise<unknown>> = {
  'the service is killed': async () => orvane.process.kill('SIGKILL') && orvane.ended(),
  'the browser is killed': () => killChildren('^[^ ]*chromium --user-data-dir').then(orvane.ended),
  'the page is killed': () => killChildren('--type=renderer'),
  'the page is loaded again': async () => (await orvane.window('pill')).reload(),
  'the user quits': () => orvane.quit(),
};

it.each(Object.keys(endings))('has a running recording in the history after %s', async (ending) => {
  await launch();
  await orvane.window('pill');
  // Compared with later, so the check holds whatever the history contains already.
  const rowsBefore = recordingsInHistory();
  await startRecording();
  // Until a file is there, the folder is measured and gives 0, so this waits for more than a
  // second of sound on the disk.
  await expect.poll(() => secondsIn('unfinished-recordings', unfinished()[0])).toBeGreaterThan(1);
  await endings[ending]?.();
  // At once, as a user does. Preparing the home would read what the last browser may still be writing
  if (!/page|browser/.test(ending)) await launch({ firstRun: 'as-it-is' });
  // Exactly one more: the recording is neither lost nor brought back twice. After a killed browser
  // or page nothing is launched here, so the application has to see to it by itself.
  await expect.poll(recordingsInHistory).toBe(rowsBefore + 1);
  expect(await secondsIn('audio', latestRecording())).toBeGreaterThan(1);
  await expect.poll(unfinished).toEqual([]);
});

it('keeps a recording that Escape cancels while a chord is held out of the next one, and in the history', async () => {
  await launch({
    env: { DICTATION_KEY: 'Control+Shift+Space', ACTIVATION_MODE: 'push', LOG_LEVEL: 'debug' },
    settings: { dictationKey: 'Control+Shift+Space', activationMode: 'push' },
  });
  await orvane.waitFor('key listener ready');
  const closeField = await openTextField(desktop);
  const chord = async (way: string) => void (await desktop.run('xdotool', [way, 'ctrl+shift+space']));
  await startRecording(() => chord('keydown'));
  await desktop.speak(sound('radio'));
  // The radio has to have reached the disk before Escape, or there would be nothing to keep.
  await expect.poll(unfinished).not.toEqual([]);
  await orvane.cancel();
  // The chord is let go after the cancelling, so this release finds no recording to end.
  await chord('keyup');

  await delay(400); // a press right after a stop is taken for a bounce
  const from = await startRecording(() => chord('keydown'));
  await desktop.speak(sound('greeting'));
  await orvane.untilRecorded();
  await chord('keyup');
  await orvane.waitFor('Paste successful', from);
  // Words about the weather would show that the cancelled recording had got into this one.
  expect(await closeField()).toBe(GREETING);
  await expect.poll(unfinished).toEqual([]);
  expect(orvane.rows('SELECT status, has_audio FROM transcriptions ORDER BY timestamp DESC LIMIT 2')).toEqual(
    [
      { status: 'completed', has_audio: 1 },
      { status: 'discarded', has_audio: 1 },
    ],
  );
});

it('replaces a killed key listener, and goes over to tapping, with a notice, when it keeps dying', async () => {
  await launch({
    env: { ACTIVATION_MODE: 'push' },
    settings: { dictationKey: 'F8', activationMode: 'push' },
  });
  const pill = await orvane.window('pill');
  // pgrep fails when it finds nothing, for instance between a death and the replacement, and that
  // counts as an empty answer.
  const listener = () =>
    desktop.run('pgrep', ['-P', `${orvane.process.pid}`, '-f', 'key-listener']).catch(() => '');
  let killed = '';
  for (let death = 0; death < 4; death++) {
    // Waits for a listener with another process number, so that the same death isn't counted
    // twice.
    await expect.poll(listener).not.toBeOneOf(['', killed]);
    killed = await listener();
    process.kill(Number(killed), 'SIGKILL');
  }
  await pill.getByText(HOLD_UNAVAILABLE).first().waitFor();
  await expect.poll(orvane.bridge.getActivationMode).toBe('tap');
  const closeField = await openTextField(desktop);
  await orvane.waitFor('Paste successful', await orvane.say(sound('greeting')));
  expect(await closeField()).toBe(GREETING);
});

const TAP_F8 = {
  env: { ACTIVATION_MODE: 'tap' },
  settings: { dictationKey: 'F8', activationMode: 'tap' },
} as const;

it('does not go on with the loudspeaker when the only microphone is unplugged, and finds a new sound server', async () => {
  await launch(TAP_F8);
  const closeField = await openTextField(desktop);
  let from = await startRecording();
  await desktop.speak(sound('greeting'));
  await orvane.untilRecorded();
  // Removes the microphone in the middle of the recording, after the greeting has been recorded.
  await desktop.run('pactl', ['unload-module', 'module-remap-source']);
  await orvane.waitFor('The last microphone has gone', from);
  await (await orvane.window('pill'))
    .getByText(/microphone/i)
    .first()
    .waitFor();
  // The radio sounds in the loudspeaker and in the pipe that feeds the microphone, so a recording
  // that had gone over to either would contain its words.
  for (const sink of ['vspeaker', 'vmicpipe']) await desktop.run('paplay', ['-d', sink, sound('radio')]);
  await desktop.key('F8');
  await orvane.waitFor('Paste successful', from);

  from = orvane.log.length;
  await desktop.restartSound();
  await orvane.waitFor('The sound server is back', from);
  await orvane.waitFor('Paste successful', await orvane.say(sound('greeting')));
  // What a microphone hears as it is unplugged may be misheard, but ends where the radio begins
  expect(await closeField()).toMatch(/^Good [\w ]+ everybody\. Good morning everybody\.$/);
});

it('shows what was said until the screen locked when it is unlocked, and types nothing into the lock', async () => {
  await launch(TAP_F8);
  // Sends the signal by which a screen saver announces a change, without locking anything.
  const lock = (isLocked: boolean) =>
    desktop.run('dbus-send', [
      '--type=signal',
      '/',
      'org.freedesktop.ScreenSaver.ActiveChanged',
      `boolean:${isLocked}`,
    ]);
  const closeField = await openTextField(desktop);
  await startRecording();
  await desktop.speak(sound('greeting'));
  await orvane.untilRecorded();
  const texts = () => orvane.rows('SELECT text FROM transcriptions');
  const before = texts();
  await lock(true);
  // No key ends this recording: the lock alone has to bring about the one new row.
  await expect.poll(texts).toEqual([...before, { text: GREETING }]);
  // The card goes away by itself, so the page is watched before it comes
  const pill = await orvane.window('pill');
  await lock(false);
  await pill.getByRole('button', { name: 'View Transcript' }).click();
  await pill.getByText(GREETING).first().waitFor();
  expect(await closeField()).toBe('');
});

it('quits while the keyring does not answer', async () => {
  const keyring = await unlockKeyring(desktop);
  await launch(TAP_F8);
  // A stopped process still exists but doesn't answer, whereas calls to one that had ended would
  // fail at once.
  process.kill(keyring, 'SIGSTOP');
  await orvane.bridge.saveOpenAIKey('sk-typed');
  const askedAt = performance.now();
  expect(await orvane.quit()).toBe(0);
  expect(performance.now() - askedAt).toBeLessThan(8000);
});
