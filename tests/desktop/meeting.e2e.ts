// A meeting from its prompt to its summary, through the windows that a user has. Its pictures go to build/pictures.
import { once } from 'node:events';
import { readFileSync, rmSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { Readable } from 'node:stream';
import type { Locator, Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { deferred } from '../../src/shared/async/deferred.ts';
import { delay } from '../../src/shared/async/delay.ts';
import { accessibilityFaults, changeStorage } from '../pictures/studio.ts';
import { installVoiceModels } from '../servers/models/madeVoices.ts';
import { type ProviderServer, startProviderServer } from '../servers/providers/providerServer.ts';
import type { ModelQuestion } from '../servers/providers/routes.ts';
import { addEcho, onSmallRecogniser } from './meetingRecorder.ts';
import { launchOrvane, type Orvane } from './orvane.ts';
import { shownPrompt } from './shownPrompt.ts';
import { startVirtualDesktop, type VirtualDesktop } from './virtualDesktop.ts';

// This sets the limit for tests; Vitest keeps a separate one for hooks such as beforeAll.
vi.setConfig({ testTimeout: 300_000 });

const PATIENTLY = { timeout: 90_000, interval: 100 };
/**
 * The made networks go by pitch alone, and would hear somebody else wherever a voice falls or hisses. So each voice
 * on the call lacks the band, in hertz, that is the other's.
 */
const VOICES = { awb: [0, 0], rms: [145, 205], slt: [0, 140] };
/**
 * Which number a voice gets is left open. Two turns that match this may still bear different
 * names, so sameness has to be checked apart.
 */
const UNNAMED = expect.stringMatching(/^Speaker \d$/);
/**
 * Each entry holds a key of VOICES and the text to speak, and its own key names the sound file, as
 * in own.wav. "low" and "lowAgain" share a voice, as do "high" and "highAgain", so the finished
 * transcript should give each pair one name.
 */
const SAYINGS = {
  own: ['awb', 'Thank you very much. I will send the letter to the office tomorrow.'],
  low: ['rms', 'We will open the window and read the first page of the book.'],
  high: ['slt', 'Please bring the meeting notes to the whole team in the morning.'],
  lowAgain: ['rms', 'The children will travel to the mountains in the summer.'],
  highAgain: ['slt', 'We should talk about the weather and the price of the new house.'],
} as const;
/** Live text is cut every few seconds, also within a word, and the recogniser is small: only some of these are heard. */
const WORDS_OF = {
  own: /thank|letter|office|tomorrow/,
  low: /open|window|page|book/,
  high: /please|bring|notes|team|morning/,
  lowAgain: /children|travel|mountains|summer/,
  highAgain: /talk|weather|price|house/,
};
/**
 * Describes a turn by name and by some of its words. The patterns are in lower case because
 * turns() lowers the text it reads.
 */
const saying = (name: unknown, words: RegExp) => ({ name, text: expect.stringMatching(words) });

let desktop: VirtualDesktop;
let providers: ProviderServer;
let orvane: Orvane;
let panel: Page;

const inHome = (...names: string[]) => join(desktop.home, ...names);
/**
 * A string has to match the whole name, while a regular expression goes by its own anchors. The
 * first match is taken, as a page may show several buttons of one name.
 */
const button = (name: string | RegExp) => panel.getByRole('button', { name, exact: true }).first();
/**
 * The user's side goes through desktop.speak, the other side through the loudspeaker in theySay.
 */
const userSays = () => desktop.speak(inHome('own.wav'));

async function theySay(...sayings: Array<keyof typeof SAYINGS>): Promise<void> {
  // One after another, never at once: paplay ends when the sound has been played, and the next
  // waits for that.
  for (const saying of sayings) {
    await desktop.run('paplay', ['-d', 'vspeaker', inHome(`${saying}.wav`)]);
    await delay(1500); // a pause between two speakers
  }
}

/** As they stand on the screen. */
const turns = () =>
  panel.locator('.turn').evaluateAll((rows) =>
    rows.map((row) => {
      // A part that a turn lacks reads as an empty string, so a turn that is half drawn does not
      // make the read throw.
      const read = (part: string) => row.querySelector(part)?.textContent ?? '';
      return {
        name: read('.speaker-name'),
        time: read('.turn-time'),
        text: read('.turn-text').toLowerCase(),
      };
    }),
  );

const names = async () => (await turns()).map(({ name }) => name);
/**
 * Counted from zero: turnAt(2) is the third turn, which is "high" in the first meeting.
 */
const turnAt = (index: number) => panel.locator('.turn').nth(index);
/**
 * Joins the texts of the fitting turns in the order of the screen. A sentence that is cut into two
 * turns of one side can so still be matched as one string.
 */
const wordsOf = async (isMeant: (name: string) => boolean) =>
  (await turns()).flatMap(({ name, text }) => (isMeant(name) ? text : [])).join(' ');
const ownWords = () => wordsOf((name) => name === 'You');
const theirWords = () => wordsOf((name) => name !== 'You');

async function look(name: string): Promise<void> {
  // Checked before the pictures, in the theme that the panel has at that moment. The loop ends on
  // light, so the panel stays light after a look.
  expect(await accessibilityFaults(panel)).toEqual([]);
  for (const theme of ['dark', 'light']) {
    await changeStorage(panel, 'theme', theme);
    await panel.screenshot({
      path: `build/pictures/meeting-day-${name}.${theme}.png`,
      animations: 'disabled',
    });
  }
}

/**
 * The standing reply for questions that no answerNext has claimed. A system prompt that does not
 * speak of a transcript viewer gets the meeting's title; the others get chapters, actions and
 * questions as JSON.
 */
function answer({ system, user }: ModelQuestion) {
  if (!system.includes('transcript viewer')) return { text: 'Books and notes' };
  // Takes the time from a line that also has "bring" or "notes": "[00:12] Dana: please bring them"
  // gives 00:12. The dot does not cross a line break, so time and word must share a line. Without
  // a match the time is undefined, and JSON.stringify leaves the key out.
  const [, at] = /\[([\d:]+)\].*(?:bring|notes)/i.exec(user) ?? [];
  const chapters = [{ start: '00:00', title: 'The first page' }];
  return {
    text: JSON.stringify({ chapters, actions: [{ at, text: 'Bring the notes' }], questions: ['Who reads?'] }),
  };
}

/** The model writes its first words, and the rest only when it is told to. */
function writeInTwoParts(first: string, rest: string): () => void {
  const told = deferred<void>();
  // One event of a streamed chat answer: a data line with the next bit of text, closed by an empty
  // line.
  const piece = (content: string) => `data: ${JSON.stringify({ choices: [{ delta: { content } }] })}\n\n`;
  async function* write() {
    yield Buffer.from(piece(first));
    // The response stays open here until the caller calls the function it was given, so the
    // half-written state lasts as long as a test needs to look at it.
    await told.promise;
    // The rest and the end mark leave in one chunk, so nothing is held back once the caller has
    // released it.
    yield Buffer.from(`${piece(rest)}data: [DONE]\n\n`);
  }
  const headers = { 'content-type': 'text/event-stream' };
  providers.answerNext(
    /chat\/completions/,
    () => new Response(Readable.toWeb(Readable.from(write())) as ReadableStream, { headers }),
  );
  return told.resolve;
}

async function untilRecording(start: () => Promise<unknown>): Promise<void> {
  // Noted before the start, so that the same line from an earlier recording in this log is not
  // taken for this one. This is why callers hand over a function and not a promise already under
  // way.
  const from = orvane.log.length;
  await start();
  await orvane.waitFor('Meeting transcription started successfully', from);
}

/**
 * Gives whole log lines, not just the matched words, so the last one can be checked and shown when
 * it is wrong. Without a match, match() gives null, which becomes an empty list.
 */
const passOutcomes = () =>
  readFileSync(join(orvane.userData, 'logs', 'meetings.log'), 'utf8').match(
    /.*reprocess-(done|skipped|failed).*/g,
  ) ?? [];

/** Until the pass has rewritten the transcript, and the page has let go of it. */
async function stopAndWaitForPass(): Promise<void> {
  // Counted before the click, as the log keeps the outcomes of earlier passes.
  const before = passOutcomes().length;
  await button('Stop').click();
  // A skipped or failed pass also ends this wait, and the next line then fails with that outcome
  // in its message instead of after a timeout.
  await expect.poll(() => passOutcomes().length, PATIENTLY).toBeGreaterThan(before);
  expect(passOutcomes().at(-1)).toContain('reprocess-done');
  await panel.getByText('Rebuilding the transcript').waitFor({ state: 'detached' });
}

/**
 * What is said from the loudspeaker after a click on this turn. A gap that a busy machine leaves in it can make any one word
 * of it another: of "children" it leaves "chill" and "bring".
 */
async function saidAfterClickOn(turn: Locator): Promise<string | undefined> {
  const file = inHome('played.wav');
  const listener = desktop.start('parec', [
    '-d',
    'vspeaker.monitor',
    '--latency-msec=50',
    '--file-format=wav',
    file,
  ]);
  // The click waits until the recorder has really begun to write, or the first words would be
  // missing. Until the file exists the size is undefined, which fails the comparison and is polled
  // again.
  await expect.poll(() => statSync(file, { throwIfNoEntry: false })?.size).toBeGreaterThan(1000);
  await turn.getByRole('button', { name: /^Play from \d/ }).click();
  const position = async () => Number(await panel.getByRole('slider').inputValue());
  await panel.getByRole('button', { name: 'Pause' }).last().waitFor();
  // Measured from where the playing began and not from zero, since a click on a later turn starts
  // far into the recording.
  const from = await position();
  await expect.poll(position, PATIENTLY).toBeGreaterThan(from + 3);
  await panel.getByRole('button', { name: 'Pause' }).last().click();
  listener.kill();
  // kill() only sends the signal. The file is read after the exit, when nothing more is written to
  // it.
  await once(listener, 'exit');
  const sound = new Uint8Array(readFileSync(file));
  // Removed so that the next call does not find the old file and take its size as proof that the
  // new recorder runs.
  rmSync(file);
  const { text = '' } = await orvane.bridge.transcribeLocalWhisper(sound, { model: 'base' });
  // The g flag makes match() list every hit; without it the count could not tell one word from
  // three.
  const countOf = (words: RegExp) => text.toLowerCase().match(new RegExp(words, 'g'))?.length ?? 0;
  // The saying with the most of its words heard wins: "children travel past a window" gives
  // lowAgain two and low one. A tie goes to the one that stands first in WORDS_OF, so with nothing
  // heard the answer is "own", which the callers do not expect.
  return Object.entries(WORDS_OF)
    .sort(([, words], [, others]) => countOf(others) - countOf(words))
    .at(0)?.[0];
}

beforeAll(async () => {
  [desktop, providers] = await Promise.all([
    startVirtualDesktop({ sound: true, height: 1300 }),
    startProviderServer(),
  ]);
  providers.world.reply = answer;
  for (const [name, [voice, text]] of Object.entries(SAYINGS)) {
    // The pair of numbers turns into "145,205" inside the text, so for rms the filter reads
    // between(f,145,205): minus 60 decibels within that band and no change elsewhere. For awb the
    // band is 0 to 0, which leaves the voice as good as whole.
    const without = `firequalizer=gain='if(between(f,${VOICES[voice]}),-60,0)':delay=0.1:accuracy=2`;
    // Each round writes over the same spoken.wav, so the rounds must stay one after another.
    await desktop.run('flite', ['-voice', voice, '-t', text, '-o', inHome('spoken.wav')]);
    await desktop.run('ffmpeg', ['-i', inHome('spoken.wav'), '-af', without, inHome(`${name}.wav`)]);
  }
  const { env, settings } = await onSmallRecogniser(desktop);
  installVoiceModels(inHome('resources'));
  orvane = await launchOrvane(desktop, {
    env,
    settings: {
      ...settings,
      noteFormattingMode: 'self-hosted',
      noteFormattingModel: 'writer',
      noteFormattingRemoteUrl: `${providers.localUrl}/v1`,
    },
  });
});
afterAll(async () => {
  await orvane?.quit();
  await Promise.all([desktop?.stop(), providers?.stop()]);
});

it('offers to record a call, and writes both sides down while they speak', async () => {
  // A program that records from the microphone is what brings up the prompt. Nothing here ends it,
  // so the microphone stays in use after this test.
  desktop.start('parec', ['-d', 'vmic', '--file-format=wav', inHome('call.wav')]);
  const prompt = await shownPrompt(orvane);
  await prompt.screenshot({ path: 'build/pictures/meeting-day-prompt.png', animations: 'disabled' });
  addEcho(desktop);
  await untilRecording(() => prompt.getByRole('button', { name: 'Record meeting' }).click());
  panel = await orvane.window('control-panel');
  // Tall enough for every turn to be drawn
  await desktop.run('xdotool', ['windowsize', await desktop.window('orvane-control-panel'), '1200', '1100']);
  await button('Copy message').waitFor();
  await look('begun');
  await button('Copy message').click();
  await panel.getByText('Consent noted').waitFor();
  await button('Dismiss').click();
  await button('Increase expected speaker count').click();

  await userSays();
  await delay(1000); // a pause between two speakers
  await theySay('low', 'high', 'lowAgain', 'highAgain');
  // The last saying is polled first. Once it is on the screen the earlier ones should be there
  // too, and are checked below without a wait.
  await expect.poll(theirWords, PATIENTLY).toMatch(WORDS_OF.highAgain);
  await expect.poll(ownWords, PATIENTLY).toMatch(WORDS_OF.own);
  for (const words of [WORDS_OF.low, WORDS_OF.high, WORDS_OF.lowAgain])
    expect(await theirWords()).toMatch(words);
  // Each of these words was spoken once
  const heard = (await wordsOf(() => true)).match(/window|notes|children|mountains|weather|price/g);
  // A Set drops repeats, so the lists are equal when no word came twice: window, notes, window
  // would fail. If none of the words was heard, null is compared with an empty list and fails too.
  expect(heard).toEqual([...new Set(heard)]);
  await look('live');

  await panel.getByRole('navigation').getByRole('button', { name: 'Home' }).click();
  await look('elsewhere');
  await button(/Return to recording$/).click();
});

it('tells the speakers apart after the stop, names one, and marks what was agreed', async () => {
  await stopAndWaitForPass();
  // An array given to toMatchObject must also have the same length, so there are exactly five
  // turns.
  await expect
    .poll(turns, PATIENTLY)
    .toMatchObject([
      saying('You', WORDS_OF.own),
      saying(UNNAMED, WORDS_OF.low),
      saying(UNNAMED, WORDS_OF.high),
      saying(UNNAMED, WORDS_OF.lowAgain),
      saying(UNNAMED, WORDS_OF.highAgain),
    ]);
  // The second name, perhaps "Speaker 1". Which number it has does not matter, but it must come
  // back unchanged at the fourth turn after the rename.
  const [, low] = await names();
  await turnAt(2)
    .getByRole('button', { name: /^Rename/ })
    .click();
  // The line break presses Enter, which confirms the name.
  await panel.keyboard.type('Dana\n');
  // One rename at the third turn also changes the fifth, which shows that the pass gave both to
  // one speaker.
  await expect.poll(names).toEqual(['You', low, 'Dana', low, 'Dana']);

  await panel.getByRole('heading', { name: 'The first page' }).waitFor();
  // The action sits at this turn because answer() took its time from the line with "bring" or
  // "notes".
  await turnAt(2).getByRole('checkbox', { name: 'Mark action done' }).click();
  await expect
    .poll(() => panel.getByRole('textbox', { name: 'Meeting title' }).inputValue())
    .toBe('Books and notes');
  await look('rebuilt');
});

it('plays the moment that is clicked, and pins it', async () => {
  const turn = turnAt(3);
  expect(await saidAfterClickOn(turn)).toBe('lowAgain');
  await turn.hover();
  await turn.getByRole('button', { name: 'Pin' }).click();
  await turn.getByRole('img', { name: 'Pinned' }).waitFor();
});

it('streams a summary in, and saves it', async () => {
  // The cut falls inside the bold words, so the page has to draw bold text whose closing marks
  // have not come yet.
  const finish = writeInTwoParts('## Decisions\n\n- Dana brings **the no', 'tes** in the morning.');
  await button('Generate summary').click();
  await panel.locator('strong', { hasText: 'the no' }).waitFor();
  await look('summary');
  finish();
  await panel.getByRole('textbox', { name: 'Note text' }).getByText('in the morning').waitFor();
  // The stored text is the plain Markdown with both parts joined, without a seam.
  expect(orvane.rows('SELECT enhanced_content FROM notes')).toEqual([
    { enhanced_content: '## Decisions\n\n- Dana brings **the notes** in the morning.' },
  ]);
  // The rename must have reached the transcript that the model is asked to sum up.
  expect(
    String(providers.requests.findLast(({ body }) => body.includes('Meeting Transcript'))?.body),
  ).toContain('Dana: ');
  // A click fails when several buttons match, so this also shows that there is one pinned moment.
  await panel.getByRole('region', { name: 'Pinned moments' }).getByRole('button').click();
});

it('goes on in the same note, whose first part keeps its order, times, names and pin', async () => {
  await expect.poll(names).toHaveLength(5);
  // Names and times are kept for comparison, but not the texts.
  const firstPart = (await turns()).map(({ name, time }) => ({ name, time }));
  await untilRecording(() => button('Resume').click());
  await theySay('lowAgain', 'low', 'highAgain', 'high');
  await userSays();
  // The user speaks last, so their words among the new turns show that the recording has got that
  // far.
  await expect
    .poll(async () => (await turns()).slice(firstPart.length), PATIENTLY)
    .toContainEqual(expect.objectContaining(saying('You', WORDS_OF.own)));
  expect((await turns()).slice(0, firstPart.length)).toMatchObject(firstPart);
  await stopAndWaitForPass();

  // Four sayings of the call make two turns here, as each voice speaks twice in a row: five old
  // turns and three new ones are eight. The names from the first part must be given to the same
  // voices again.
  await expect
    .poll(turns, PATIENTLY)
    .toMatchObject([
      ...firstPart,
      saying(firstPart[1]?.name, WORDS_OF.lowAgain),
      saying('Dana', WORDS_OF.highAgain),
      saying('You', WORDS_OF.own),
    ]);
  const pinned = panel.locator('.turn', { has: panel.getByRole('img', { name: 'Pinned' }) });
  // The pin was set on the fourth turn, index 3, and must still be at that time.
  expect(await pinned.locator('.turn-time').textContent()).toBe(firstPart[3]?.time);
  // Index 5 is the first turn of the second part, so its place in the sound has to count what was
  // recorded before it.
  expect(await saidAfterClickOn(turnAt(5))).toBe('lowAgain');
  await look('resumed');
});

it('knows the named voice in the next meeting', async () => {
  await untilRecording(() => orvane.bridge.startManualMeeting());
  await button('Increase expected speaker count').click();
  await theySay('highAgain', 'high', 'lowAgain', 'low');
  await stopAndWaitForPass();
  // Nobody is renamed in this meeting, so "Dana" can come from the earlier one alone. The low
  // voice was never given a name and stays a numbered speaker.
  await expect.poll(names, PATIENTLY).toEqual(['Dana', UNNAMED]);
});

it('stops a recording whose note is deleted, so that an undo brings back its last words', async () => {
  // Counted before the recording goes on, so that the check at the end looks at new turns and not
  // at words from the first part.
  const earlier = (await turns()).length;
  await untilRecording(() => button('Resume').click());
  await theySay('high');
  await button('More actions').click();
  await panel.getByRole('menuitem', { name: 'Delete meeting' }).click();
  await button('Delete').click();
  // Given long to appear, up to 90 seconds.
  await button('Undo').click(PATIENTLY);
  // The meeting goes on
  await button('Stop').waitFor();
  await expect
    .poll(async () => (await turns()).slice(earlier), PATIENTLY)
    .toContainEqual(expect.objectContaining({ text: expect.stringMatching(WORDS_OF.high) }));
});
