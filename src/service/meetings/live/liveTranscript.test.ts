import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { silentLogger } from '../../../shared/logger.ts';
import { LiveTranscript } from './liveTranscript.ts';
import type { MicSegmentSuppression } from './records.ts';

const CLEAN: MicSegmentSuppression = { suppress: false, reason: 'mixed_signal' };
const VERDICTS = {
  clean: CLEAN,
  overOthers: { ...CLEAN, systemSpeaking: true },
  ownBesideOthers: { ...CLEAN, systemSpeaking: true, sampleCount: 30 },
  bleeding: { ...CLEAN, hasBleedEvidence: true },
  doubleTalk: { ...CLEAN, reason: 'double_talk' },
  echo: { suppress: true, reason: 'render_bleed' },
} satisfies Record<string, MicSegmentSuppression>;

/** Something said on one side, or the milliseconds that pass. `own`: the part of it that is surely the user's. */
type Step = number | [who: 'system' | keyof typeof VERDICTS, text: string, own?: string];

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const SAID = 'the launch moves to March';

/** Notes down what becomes of its lines. */
const transcriptInto = (pushed: string[]) =>
  new LiveTranscript({
    logger: silentLogger,
    now: () => Date.now(),
    lines: {
      showPartial: () => undefined,
      add: (_line, source) => void pushed.push(source),
      takeBack: () => void pushed.push('retract'),
    },
  });

it.each<[string, Step[], string[]]>([
  [
    'shows a clean line at once, whatever the others say',
    [2000, ['clean', SAID], ['system', SAID]],
    ['mic', 'system'],
  ],
  [
    'holds back even a clean line at the very start',
    [
      ['clean', SAID],
      ['system', SAID],
    ],
    ['system'],
  ],
  ['drops a sure echo', [2000, ['echo', SAID], 4000], []],
  [
    'drops a doubtful line that repeats two of the others',
    [2000, ['system', 'so the launch'], ['system', 'moves to March'], ['bleeding', SAID]],
    ['system', 'system'],
  ],
  [
    'drops a held line when the others turn out to have said it',
    [2000, ['overOthers', SAID], 2900, ['system', SAID]],
    ['system'],
  ],
  [
    'keeps a held line without an echo when the others read it back',
    [2000, ['ownBesideOthers', SAID], 2900, ['system', SAID]],
    ['system', 'mic'],
  ],
  [
    'releases a held line that nobody repeats',
    [2000, ['bleeding', SAID], ['system', 'any questions'], 3000],
    ['system', 'mic'],
  ],
  [
    'takes back a released line for a late text',
    [2000, ['bleeding', SAID], 5500, ['system', SAID]],
    ['mic', 'retract', 'system'],
  ],
  [
    'takes back nothing for a text much later',
    [2000, ['bleeding', SAID], 9500, ['system', SAID]],
    ['mic', 'system'],
  ],
  [
    'compares talk over the others by the words that matter',
    [
      2000,
      ['system', 'well the launch moves to March with prices'],
      ['doubleTalk', 'if launch moves it is March and prices are so'],
      4000,
    ],
    ['system'],
  ],
  [
    'keeps a held line in which a word of the others stands',
    [2000, ['overOthers', SAID], 2000, ['system', 'The'], 900, ['system', 'to the mountains'], 3000],
    ['system', 'system', 'mic'],
  ],
  [
    "keeps the user's own part of a line that proves an echo while it is held",
    [2000, ['bleeding', `Fine. ${SAID}`, 'Fine.'], 2900, ['system', SAID]],
    ['system', 'mic'],
  ],
  [
    "keeps the user's own part of a line that proves an echo once it is shown",
    [2000, ['bleeding', `Fine. ${SAID}`, 'Fine.'], 5500, ['system', SAID]],
    ['mic', 'retract', 'system', 'mic'],
  ],
  ['lets go of a held line at the stop', [2000, ['overOthers', SAID]], ['mic']],
])('%s', (_case, steps, shown) => {
  const pushed: string[] = [];
  const transcript = transcriptInto(pushed);
  for (const step of steps) {
    if (typeof step === 'number') vi.advanceTimersByTime(step);
    else if (step[0] === 'system') transcript.addSystemFinal({ text: step[1], timestamp: Date.now() });
    else {
      const [who, text, own] = step;
      const line = { text, timestamp: Date.now(), own: own ? { text: own, timestamp: Date.now() } : null };
      transcript.addMicFinal(line, VERDICTS[who], 3000);
    }
  }
  const kept = transcript.finish();
  transcript.addSystemFinal({ text: 'Too late.' });
  expect(pushed).toEqual(shown);
  expect(kept.length).toBe(shown.length - 2 * shown.filter((event) => event === 'retract').length);
});

it.each([
  ['stays', true, ['system', 'mic', 'mic', 'system']],
  ['goes', false, ['system', 'mic', 'mic', 'retract', 'system']],
])('an answer in a line beside an echo %s if it is surely the user’s: %s', (_what, isUser, shown) => {
  const pushed: string[] = [];
  const transcript = transcriptInto(pushed);
  vi.advanceTimersByTime(2000);
  const timestamp = Date.now();
  const answers = ['We have talked about the new rooms on the second floor.', SAID].map((text, at) => ({
    text,
    timestamp: timestamp + at * 3000,
    isUser,
  }));
  const text = answers.map((answer) => answer.text).join(' ');
  transcript.addSystemFinal({ text: SAID, timestamp: timestamp + 5000 });
  transcript.addMicFinal({ text, timestamp, answers }, VERDICTS.bleeding, 1000);
  vi.advanceTimersByTime(4000);
  transcript.addSystemFinal({ text: 'And the price?', timestamp: Date.now() });
  transcript.finish();
  expect(pushed).toEqual(shown);
});
