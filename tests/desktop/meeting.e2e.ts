// A meeting from its prompt to its summary, through the windows that a user has. Its pictures go to build/pictures.
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { Readable } from 'node:stream';
import type { Locator, Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { deferred } from '../../src/shared/async/deferred.ts';
import { delay } from '../../src/shared/async/delay.ts';
import { accessibilityFaults, changeStorage } from '../pictures/studio.ts';
import { installSmallRecogniser } from '../servers/installSmallRecogniser.ts';
import { installVoiceModels } from '../servers/models/madeVoices.ts';
import { type ProviderServer, startProviderServer } from '../servers/providers/providerServer.ts';
import type { ModelQuestion } from '../servers/providers/routes.ts';
import { addEcho, OWN_MEETING_SETTINGS } from './meetingRecorder.ts';
import { launchOrvane, type Orvane } from './orvane.ts';
import { startVirtualDesktop, type VirtualDesktop } from './virtualDesktop.ts';

vi.setConfig({ testTimeout: 300_000, hookTimeout: 120_000 });

const PATIENTLY = { timeout: 90_000, interval: 100 };
/**
 * The made networks go by pitch alone, and would hear somebody else wherever a voice falls or hisses. So each voice
 * on the call lacks the band, in hertz, that is the other's.
 */
const VOICES = { awb: [0, 0], rms: [145, 205], slt: [0, 140] };
const UNNAMED = expect.stringMatching(/^Speaker \d$/);
const SAYINGS = {
  own: ['awb', 'Thank you very much. I will send the letter to the office tomorrow.'],
  low: ['rms', 'We will open the window and read the first page of the book.'],
  high: ['slt', 'Please bring the meeting notes to the whole team in the morning.'],
  lowAgain: ['rms', 'The children will travel to the mountains in the summer.'],
  highAgain: ['slt', 'We should talk about the weather and the price of the new house.'],
} as const;

let desktop: VirtualDesktop;
let providers: ProviderServer;
let orvane: Orvane;
let panel: Page;

const inHome = (...names: string[]) => join(desktop.home, ...names);
const button = (name: string | RegExp) => panel.getByRole('button', { name, exact: true }).first();
const userSays = () => desktop.speak(inHome('own.wav'));

async function theySay(...sayings: Array<keyof typeof SAYINGS>): Promise<void> {
  for (const saying of sayings) {
    await desktop.run('paplay', ['-d', 'vspeaker', inHome(`${saying}.wav`)]);
    await delay(1500); // a pause between two speakers
  }
}

/** As they stand on the screen. */
const turns = () =>
  panel.locator('.turn').evaluateAll((rows) =>
    rows.map((row) => {
      const read = (part: string) => row.querySelector(part)?.textContent ?? '';
      return {
        name: read('.speaker-name'),
        time: read('.turn-time'),
        text: read('.turn-text').toLowerCase(),
      };
    }),
  );

/** Without the single words that are left of an echo, and with what they had cut in two as one. */
async function sayings() {
  const spoken = (await turns()).filter(({ text }) => text.split(' ').length > 3);
  return spoken.filter(({ name }, index) => name !== spoken[index - 1]?.name);
}
const names = async () => (await sayings()).map(({ name }) => name);
const turnWith = (words: RegExp) => panel.locator('.turn', { hasText: words });
const play = (turn: Locator) => turn.getByRole('button', { name: /^Play from \d/ }).click();
const wordsOf = async (speaker: string) =>
  (await turns()).flatMap(({ name, text }) => (name === speaker ? text : [])).join(' ');

async function look(name: string): Promise<void> {
  expect(await accessibilityFaults(panel)).toEqual([]);
  for (const theme of ['dark', 'light']) {
    await changeStorage(panel, 'theme', theme);
    await panel.screenshot({
      path: `build/pictures/meeting-day-${name}.${theme}.png`,
      animations: 'disabled',
    });
  }
}

function answer({ system, user }: ModelQuestion) {
  if (!system.includes('transcript viewer')) return { text: 'Books and notes' };
  const [, at] = /\[([\d:]+)\].*(?:bring|notes)/i.exec(user) ?? [];
  const chapters = [{ start: '00:00', title: 'The first page' }];
  return {
    text: JSON.stringify({ chapters, actions: [{ at, text: 'Bring the notes' }], questions: ['Who reads?'] }),
  };
}

/** The model writes its first words, and the rest only when it is told to. */
function writeInTwoParts(first: string, rest: string): () => void {
  const told = deferred<void>();
  const piece = (content: string) => `data: ${JSON.stringify({ choices: [{ delta: { content } }] })}\n\n`;
  async function* write() {
    yield Buffer.from(piece(first));
    await told.promise;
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
  const from = orvane.log.length;
  await start();
  await orvane.waitFor('Meeting transcription started successfully', from);
}

/** Until the pass has rewritten the transcript, and the page shows that. */
async function stopAndWaitForPass(): Promise<void> {
  await button('Stop').click();
  const banner = panel.getByText('Rebuilding the transcript');
  await banner.waitFor(PATIENTLY);
  await banner.waitFor({ ...PATIENTLY, state: 'detached' });
}

/** What the recogniser makes of the loudspeaker's next seconds. */
async function heardFromLoudspeaker(seconds: number): Promise<string> {
  const file = inHome('played.wav');
  await desktop.run('ffmpeg', [
    '-y',
    '-f',
    'pulse',
    '-fragment_size',
    '4800',
    '-i',
    'vspeaker.monitor',
    '-t',
    String(seconds),
    file,
  ]);
  const { text } = await orvane.bridge.transcribeLocalWhisper(new Uint8Array(readFileSync(file)), {
    model: 'base',
  });
  return text?.toLowerCase() ?? '';
}

beforeAll(async () => {
  [desktop, providers] = await Promise.all([
    startVirtualDesktop({ sound: true, height: 1300 }),
    startProviderServer(),
  ]);
  providers.world.reply = answer;
  for (const [name, [voice, text]] of Object.entries(SAYINGS)) {
    const without = `firequalizer=gain='if(between(f,${VOICES[voice]}),-60,0)':delay=0.1:accuracy=2`;
    await desktop.run('flite', ['-voice', voice, '-t', text, '-o', inHome('spoken.wav')]);
    await desktop.run('ffmpeg', ['-i', inHome('spoken.wav'), '-af', without, inHome(`${name}.wav`)]);
  }
  await installSmallRecogniser(inHome('resources'));
  installVoiceModels(inHome('resources'));
  mkdirSync(inHome('models', 'whisper-models'), { recursive: true });
  writeFileSync(inHome('models', 'whisper-models', 'ggml-base.bin'), '');
  orvane = await launchOrvane(desktop, {
    env: { ORVANE_RESOURCES: inHome('resources'), ORVANE_CACHE_ROOT: inHome('models') },
    storage: { ...OWN_MEETING_SETTINGS, meetingFollowsReasoning: 'false' },
    settings: {
      meetingTranscriptionMode: 'local',
      meetingLocalTranscriptionProvider: 'whisper',
      meetingWhisperModel: 'base',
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
  desktop.start('parec', ['-d', 'vmic', '--file-format=wav', inHome('call.wav')]);
  await orvane.waitFor('Meeting prompt visible');
  const prompt = await orvane.window('meeting-notification');
  await prompt.screenshot({ path: 'build/pictures/meeting-day-prompt.png', animations: 'disabled' });
  addEcho(desktop);
  await untilRecording(() => prompt.getByRole('button', { name: 'Record meeting' }).click());
  panel = await orvane.window('control-panel');
  // Tall enough for every turn to be drawn
  await desktop.run('xdotool', ['windowsize', await desktop.window('Control Panel'), '1200', '1100']);
  await button('Copy message').waitFor();
  await look('begun');
  await button('Copy message').click();
  await panel.getByText('Consent noted').waitFor();
  await button('Dismiss').click();
  await button('Increase expected speaker count').click();

  await userSays();
  await delay(1000); // a pause between two speakers
  await theySay('low', 'high', 'lowAgain', 'highAgain');
  await expect.poll(async () => JSON.stringify(await turns()), PATIENTLY).toMatch(/talk about|weather|price/);
  expect(await wordsOf('You')).toMatch(/letter|office|tomorrow/);
  expect(await wordsOf('You')).not.toMatch(/window|notes|children|weather/);
  expect(JSON.stringify(await turns()).match(/mountains/g)).toHaveLength(1);
  await look('live');

  await panel.getByRole('navigation').getByRole('button', { name: 'Home' }).click();
  await look('elsewhere');
  await button('Return to recording').click();
});

it('tells the speakers apart after the stop, names one, and marks what was agreed', async () => {
  await stopAndWaitForPass();
  await expect.poll(sayings, PATIENTLY).toMatchObject([
    { name: 'You', text: expect.stringMatching(/letter|office|tomorrow/) },
    { name: UNNAMED, text: expect.stringMatching(/window|page/) },
    { name: UNNAMED, text: expect.stringMatching(/bring|notes/) },
    { name: UNNAMED, text: expect.stringMatching(/children|mountains/) },
    { name: UNNAMED, text: expect.stringMatching(/weather|price/) },
  ]);
  const [, low] = await names();
  await turnWith(/bring|notes/)
    .getByRole('button', { name: /^Rename/ })
    .click();
  await panel.keyboard.type('Dana\n');
  await expect.poll(names).toEqual(['You', low, 'Dana', low, 'Dana']);

  await panel.getByRole('heading', { name: 'The first page' }).waitFor();
  await turnWith(/bring|notes/)
    .getByRole('checkbox', { name: 'Mark action done' })
    .click();
  await expect
    .poll(() => panel.getByRole('textbox', { name: 'Meeting title' }).inputValue())
    .toBe('Books and notes');
  await look('rebuilt');
});

it('plays the moment that is clicked, and pins it', async () => {
  const turn = turnWith(/children|mountains/).first();
  await play(turn);
  const heard = await heardFromLoudspeaker(4);
  await panel.getByRole('button', { name: 'Pause' }).last().click();
  expect(heard).toMatch(/children|mountains|summer/);
  expect(heard).not.toMatch(/notes|team|morning|price|house/);
  await turn.hover();
  await turn.getByRole('button', { name: 'Pin' }).click();
  await turn.getByRole('img', { name: 'Pinned' }).waitFor();
});

it('streams a summary in, and saves it', async () => {
  const finish = writeInTwoParts('## Decisions\n\n- Dana brings **the no', 'tes** in the morning.');
  await button('Generate summary').click();
  await panel.locator('strong', { hasText: 'the no' }).waitFor();
  await look('summary');
  finish();
  await panel.getByRole('textbox', { name: 'Note text' }).getByText('in the morning').waitFor();
  expect(orvane.rows('SELECT enhanced_content FROM notes')).toEqual([
    { enhanced_content: '## Decisions\n\n- Dana brings **the notes** in the morning.' },
  ]);
  expect(
    String(providers.requests.findLast(({ body }) => body.includes('Meeting Transcript'))?.body),
  ).toContain('Dana: ');
  await panel.getByRole('region', { name: 'Pinned moments' }).getByRole('button').click();
});

it('goes on in the same note, whose first part keeps its order, times, names and pin', async () => {
  await expect.poll(names).toHaveLength(5);
  const firstPart = (await sayings()).map(({ name, time }) => ({ name, time }));
  await untilRecording(() => button('Resume').click());
  await theySay('lowAgain', 'low', 'highAgain', 'high');
  await userSays();
  await expect.poll(async () => (await sayings()).at(-1), PATIENTLY).toMatchObject({ name: 'You' });
  expect((await sayings()).slice(0, 6)).toMatchObject([...firstPart, { name: UNNAMED }]);
  await stopAndWaitForPass();

  await expect
    .poll(sayings, PATIENTLY)
    .toMatchObject([...firstPart, { name: UNNAMED }, { name: 'Dana' }, { name: 'You' }]);
  const pinned = panel.locator('.turn', { has: panel.getByRole('img', { name: 'Pinned' }) });
  expect(await pinned.locator('.turn-time').textContent()).toBe(firstPart[3]?.time);
  await play(panel.locator('.turn', { has: panel.getByText((await sayings())[5]?.time ?? '') }).first());
  expect(await heardFromLoudspeaker(4)).toMatch(/children|mountains|summer/);
  await look('resumed');
});

it('knows the named voice in the next meeting', async () => {
  await untilRecording(() => orvane.bridge.startManualMeeting());
  await button('Increase expected speaker count').click();
  await theySay('highAgain', 'high', 'lowAgain', 'low');
  await stopAndWaitForPass();
  // On a busy machine the pass still gives some of the echo to the user
  const others = async () => [...new Set(await names())].filter((name) => name !== 'You');
  await expect.poll(others, PATIENTLY).toEqual(['Dana', UNNAMED]);
});

it('stops a recording whose note is deleted, so that an undo brings back its last words', async () => {
  await untilRecording(() => button('Resume').click());
  await theySay('lowAgain');
  await button('More actions').click();
  await panel.getByRole('menuitem', { name: 'Delete meeting' }).click();
  await button('Delete').click();
  await button('Undo').click(PATIENTLY);
  await button('Resume').waitFor();
  await expect
    .poll(async () => JSON.stringify(await turns()), PATIENTLY)
    .toMatch(/children|mountains|summer/);
});
