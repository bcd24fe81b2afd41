import { expect, it, vi } from 'vitest';
import { delay } from '../../../shared/async/delay.ts';
import { codedError } from '../../../shared/codedError.ts';
import { silentLogger } from '../../../shared/logger.ts';
import { NOTHING_HEARD } from '../../../shared/speech/nothingHeard.ts';
import { WAV_HEADER_BYTES } from '../../../shared/speech/wav.ts';
import { EarlyTranscription } from './earlyTranscription.ts';

const FRAMES_A_SECOND = 20;
const frame = (amplitude: number) =>
  Int16Array.from({ length: 800 }, (_, at) => (at % 2 ? 1 : -1) * amplitude);

const secondsOf = (wav: Uint8Array) => (wav.length - WAV_HEADER_BYTES) / 32_000;

/** Seconds of sound, each with its loudness. */
async function dictate(
  sound: Array<[seconds: number, amplitude: number]>,
  answers: Array<string | Error> = [],
) {
  const hear = vi.fn(async (_wav: Uint8Array) => {
    const answer = answers.shift() ?? 'Words.';
    if (answer instanceof Error) throw answer;
    return answer;
  });
  const early = new EarlyTranscription(hear, silentLogger);
  for (const [seconds, amplitude] of sound) {
    for (let at = 0; at < seconds * FRAMES_A_SECOND; at++) early.take(frame(amplitude));
  }
  await delay(0);
  const heardWhileSpoken = hear.mock.calls.map(([wav]) => secondsOf(wav));
  return { heardWhileSpoken, outcome: await early.finish().catch((failure) => failure.message), hear };
}

const SPEECH = 3000;
const nothing = codedError(NOTHING_HEARD.message, NOTHING_HEARD);

it.each<[string, Array<[number, number]>, number[]]>([
  [
    'at the first long pause after 15 seconds',
    [
      [8, SPEECH],
      [1, 10],
      [7, SPEECH],
      [1, 10],
      [5, SPEECH],
    ],
    [16.2],
  ],
  [
    'in a loud room too',
    [
      [8, SPEECH],
      [3, 500],
      [7, SPEECH],
      [1, 550],
      [5, SPEECH],
    ],
    [18.2],
  ],
  [
    'at the pause of a whisper, not within its words',
    [
      [21, 110],
      [0.5, 50],
      [4, 110],
      [1, 5],
      [5, 110],
    ],
    [25.55],
  ],
  [
    'at a short pause of somebody who speaks on and on',
    [
      [22, SPEECH],
      [0.3, 10],
      [6, SPEECH],
      [0.3, 10],
      [5, SPEECH],
    ],
    [28.35],
  ],
  [
    'at no short pause',
    [
      [22, SPEECH],
      [0.3, 10],
      [5, SPEECH],
    ],
    [],
  ],
  [
    'at no pause of a short dictation',
    [
      [9, SPEECH],
      [1, 10],
      [4, SPEECH],
    ],
    [],
  ],
])('cuts %s', async (_name, sound, pieces) => {
  expect((await dictate(sound)).heardWhileSpoken).toEqual(pieces);
});

it.each<[string, Array<string | Error>, string | null]>([
  ['all its words', ['One.', 'two.'], 'One. two.'],
  ['no blank in Japanese', ['今日は晴れです。', '明日は雨です。'], '今日は晴れです。明日は雨です。'],
  ['what was said around a silent piece', [nothing, 'two.'], 'two.'],
  ['nothing when nobody spoke', [nothing, nothing], 'No audio detected'],
  ['no text when a piece failed', ['One.', new Error('Gone')], null],
  [
    'no text when the dictionary may have drowned a piece',
    [codedError('No audio detected', { code: 'X' }), 'two.'],
    null,
  ],
])('gives a long dictation %s', async (_name, answers, outcome) => {
  const long: Array<[number, number]> = [
    [22, SPEECH],
    [1, 10],
    [5, SPEECH],
  ];
  expect((await dictate(long, answers)).outcome).toEqual(outcome);
});

it('hears one piece after the other', async () => {
  const [hearing, together] = [new Set<Uint8Array>(), [] as number[]];
  const early = new EarlyTranscription(async (wav) => {
    together.push(hearing.add(wav).size);
    await delay(10);
    hearing.delete(wav);
    return 'Words.';
  }, silentLogger);
  for (let at = 0; at < 50 * FRAMES_A_SECOND; at++) early.take(frame(at % 420 > 400 ? 10 : SPEECH));
  expect(await early.finish()).toBe('Words. Words. Words.');
  expect(together).toEqual([1, 1, 1]);
});

it('hears only those pieces again of which a busy machine has missed a part, while the user still speaks', async () => {
  const sound = Array.from({ length: 70 * FRAMES_A_SECOND }, (_, at) => frame(at % 420 > 400 ? 10 : SPEECH));
  /** Without these frames, which came to nobody. */
  async function hearWithout(from: number, to: number, slept = 0) {
    const by: number[] = [];
    let recorded = 0;
    const decode = async () => Int16Array.from(sound.slice(0, recorded).flatMap((samples) => [...samples]));
    const seconds: number[] = [];
    const hear = async (wav: Uint8Array) => `${seconds.push(secondsOf(wav))}`;
    const early = new EarlyTranscription(hear, silentLogger, { by: () => by, decode });
    for (const [at, samples] of sound.entries()) {
      recorded = at + 1;
      if (at >= from && at < to) continue;
      by.push(at < from ? 0 : (to - from + slept) * 800);
      early.take(samples);
      if (at % 100 === 0) await delay(0);
    }
    await delay(0);
    const heardWhileSpoken = seconds.length;
    return { text: await early.finish(), heardWhileSpoken, seconds };
  }
  expect(await hearWithout(0, 5)).toEqual({
    text: '3 2 4 5',
    heardWhileSpoken: 4,
    seconds: [20, 21, 20.25, 21, 7.75],
  });
  expect(await hearWithout(1390, 1395)).toMatchObject({ text: '1 2 3 4' });
  expect(await hearWithout(500, 502)).toMatchObject({ text: '1 2 3 4' });
  expect(await hearWithout(500, 500, 100)).toMatchObject({ text: null });
});
