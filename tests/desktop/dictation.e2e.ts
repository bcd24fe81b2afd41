/*
 * Plays synthesized speech into the microphone of a virtual desktop and checks what the running
 * application puts into a text field, the clipboard and its database. One desktop and one
 * application are prepared beforehand and shared, so the tests build on each other: the first
 * fills the clipboard that a later one reads, and the last kills the application and starts it
 * anew. Where a log line can occur more than once, the wait begins at a given place in the log, so
 * that a line of an earlier dictation doesn't count.
 */
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { openTextField } from './openTextField.ts';
import { launchOrvane, type Orvane } from './orvane.ts';
import { startVirtualDesktop, type VirtualDesktop } from './virtualDesktop.ts';

const SENTENCE = 'We will open the window and read the first page of the book.';
const GREETING = 'Good morning everybody.';
/** Where the pill has room for a card. */
const CARD_WIDTH = 400;
let desktop: VirtualDesktop;
let application: Orvane;

const start = () =>
  launchOrvane(desktop, {
    script: true,
    // Each recording is listened to for long enough to end the programs in the middle of it
    env: { LOG_LEVEL: 'debug', SMALL_RECOGNISER_DELAY_MS: '1000' },
  });

beforeAll(async () => {
  desktop = await startVirtualDesktop({ sound: true });
  for (const text of [SENTENCE, GREETING]) {
    await desktop.run('flite', ['-voice', 'rms', '-t', text, '-o', soundOf(text)]);
  }
  await desktop.run('sox', ['-n', '-r', '16000', soundOf(''), 'trim', '0', '0.5']);
  application = await start();
  await application.waitFor('Press F8 to dictate');
});
// Either may still be undefined when the preparation failed. The application goes first, since it
// runs on the desktop.
afterAll(async () => {
  await application?.quit();
  await desktop?.stop();
});

/**
 * The length of a text names its file: the greeting is 23.wav, the sentence 60.wav and the silence
 * 0.wav. Two texts of equal length would overwrite each other.
 */
const soundOf = (text: string) => join(desktop.home, `${text.length}.wav`);

const say = (text: string) => application.say(soundOf(text));
const dictate = async (text: string) => application.waitFor('Paste successful', await say(text));

/** Settles as soon as the speech server has the recording, which it keeps in a file while it listens to it. */
async function transcribing(): Promise<void> {
  const isRecording = (path: string) => /small-recogniser-\w+\/\d+\.wav$/.test(path);
  const files = () => readdirSync(join(desktop.home, 'tmp'), { recursive: true, encoding: 'utf8' });
  // The file is gone once the server has finished with it, so it is looked for every 5 ms.
  await expect.poll(() => files().some(isRecording), { interval: 5 }).toBe(true);
}

const ask = (sql: string) => application.rows(sql);
const latest = () => ask('SELECT text, status, has_audio FROM transcriptions ORDER BY id DESC LIMIT 1')[0];
const clipboard = () => desktop.run('xsel', ['--output', '--clipboard']);
/**
 * Without a width in the output this is NaN, which is greater than nothing, so a poll goes on.
 */
const pillWidth = async () =>
  Number(
    /Width: (\d+)/.exec(await desktop.run('xwininfo', ['-id', await desktop.window('orvane-pill')]))?.[1],
  );

it('puts what the user says into the program that he is in, twice in a row, and leaves his clipboard alone', async () => {
  // xsel stays in the background to serve the clipboard. Its output is redirected because `run`
  // would otherwise wait for the pipes that it holds open.
  await desktop.run('sh', ['-c', 'printf "copied before" | xsel --input --clipboard >/dev/null 2>&1']);
  await expect.poll(clipboard).toBe('copied before');
  const closeField = await openTextField(desktop);
  await dictate(GREETING);
  await dictate(SENTENCE);
  await expect.poll(clipboard).toBe('copied before');
  expect(await closeField()).toBe(`${GREETING} ${SENTENCE}`);
  await expect.poll(latest).toEqual({ text: SENTENCE, status: 'completed', has_audio: 1 });
  // The counts are 3 and 13, and no other rows may exist, so this has to come before any further
  // dictation.
  expect(
    ask('SELECT word_count FROM analytics_events WHERE counter_version = 2 ORDER BY occurred_at'),
  ).toEqual([GREETING, SENTENCE].map((text) => ({ word_count: text.split(' ').length })));
});

it('loses no sentence that is spoken before the text of the last one is there', async () => {
  const closeField = await openTextField(desktop);
  const from = application.log.length;
  for (const text of [GREETING, SENTENCE, GREETING]) await say(text);
  // Splitting at n occurrences gives n + 1 parts, hence the one less.
  const pasted = () => application.log.slice(from).split('Paste successful').length - 1;
  await expect.poll(pasted).toBe(3);
  expect(await closeField()).toBe(`${GREETING} ${SENTENCE} ${GREETING}`);
});

it('forgets what was said before Escape, a key that the program in front does not get', async () => {
  const closeField = await openTextField(desktop);
  const from = application.log.length;
  await desktop.key('F8');
  await application.waitFor('Recording started', from);
  await desktop.speak(soundOf(''));
  await application.cancel();
  await application.untilIdle();
  await dictate(GREETING);
  expect(await closeField()).toBe(GREETING);
});

it('says so when it heard nothing, and pastes nothing', async () => {
  const closeField = await openTextField(desktop);
  await say('');
  await expect.poll(pillWidth).toBeGreaterThan(CARD_WIDTH);
  expect(await closeField()).toBe('');
  // This is what the first test has copied.
  expect(await clipboard()).toBe('copied before');
});

it('writes down a sentence although the speech server dies while it listens, and the next one', async () => {
  const closeField = await openTextField(desktop);
  const from = await say(SENTENCE);
  await transcribing();
  // `-P` limits the kill to children of this application, and `-f` finds the name anywhere in the
  // command line.
  await desktop.run('pkill', ['-KILL', '-P', String(application.process.pid), '-f', 'whisper-server']);
  await application.waitFor('Paste successful', from);
  await dictate(GREETING);
  expect(await closeField()).toBe(`${SENTENCE} ${GREETING}`);
});

it('learns how the user spells a word', async () => {
  const closeField = await openTextField(desktop);
  const from = application.log.length;
  await dictate(SENTENCE);
  await application.waitFor('Watching the field', from);
  // `bookk` comes out if the two BackSpaces take the full stop and one character behind it, so
  // that `k` follows `book`.
  for (const key of ['BackSpace', 'BackSpace', 'k']) await desktop.key(key);
  const learned = () => ask("SELECT word FROM custom_dictionary WHERE source = 'learned'");
  await expect.poll(learned).toEqual([{ word: 'bookk' }]);
  await closeField();
});

it('finds a recording in the history that was being transcribed when the service was killed', async () => {
  const pid = String(application.process.pid);
  // Noted before the kill, because orphans have another parent afterwards and couldn't be found by
  // it.
  const children = (await desktop.run('pgrep', ['-P', pid])).trim().split('\n');
  await say(SENTENCE);
  const safe = join(desktop.env.XDG_CONFIG_HOME ?? '', 'Orvane/unfinished-recordings');
  await expect.poll(() => readdirSync(safe).join(), { interval: 5 }).toMatch(/webm$/);
  application.process.kill('SIGKILL');
  await application.ended();
  // ps fails when none of the processes exists any more, and that failure becomes the empty text
  // that is waited for.
  const stillRunning = () => desktop.run('ps', ['-o', 'args=', '-p', children.join()]).catch(() => '');
  await expect.poll(stillRunning).toBe('');

  // Assigned to the shared variable, so that the final clean-up quits this one.
  application = await start();
  await application.waitFor('Brought back a recording');
  await expect.poll(latest).toEqual({ text: '', status: 'failed', has_audio: 1 });
});
