/*
 * Checks the rules that lead from raw turns to a transcript with speakers. Thresholds and small or
 * surplus clusters come first, then the lines of a live transcript, and last a plain text without
 * times. Turns are written as short tuples of speaker, start and end in seconds.
 */
import { describe, expect, it } from 'vitest';
import { capSpeakerClusters, dropNegligibleClusters, requestedThreshold } from './diarizationPolicy.ts';
import { type LiveLine, mergeWithTranscript } from './mergeWithTranscript.ts';
import { formatSpeakerTranscript, mergeSpeakersWithText } from './speakerMerge.ts';

const turns = (...spans: Array<[string, number, number]>) =>
  spans.map(([speaker, start, end]) => ({ speaker, start, end }));
const speakersOf = (list: Array<{ speaker?: string }>) => list.map(({ speaker }) => speaker);

// The empty string and null need their own rows, as `Number` would turn both into 0, a valid
// threshold. Numbers out of range are clamped, so -2 becomes 0.
it.each([
  ['', undefined],
  ['x', undefined],
  [null, undefined],
  ['0.7', 0.7],
  [-2, 0],
])('takes %o for the threshold %o', (given, threshold) => {
  expect(requestedThreshold(given)).toBe(threshold);
});

it('drops those who hardly speak unless all do, and gives the turns over the cap to the top talker', () => {
  // The two turns of `a` add up to exactly 1 second, which is enough; `b` has 0.9 and goes.
  expect(speakersOf(dropNegligibleClusters(turns(['a', 0, 0.5], ['b', 1, 1.9], ['a', 2, 2.5])))).toEqual([
    'a',
    'a',
  ]);
  expect(speakersOf(dropNegligibleClusters(turns(['a', 0, 0.5])))).toEqual(['a']);
  // `c` leads with 10 seconds, and `a` and `b` tie at 5. The stable sort keeps `a` ahead, so the
  // turn of `b` goes to `c`.
  expect(speakersOf(capSpeakerClusters(turns(['a', 0, 5], ['b', 5, 10], ['c', 10, 20]), 2))).toEqual([
    'a',
    'c',
    'c',
  ]);
});

describe('the lines of a live transcript', () => {
  const line = (source: LiveLine['source'], timestamp?: number, more: Partial<LiveLine> = {}): LiveLine => ({
    source,
    timestamp,
    text: 'we ship it on friday',
    ...more,
  });
  // The labels are out of order on purpose: ids follow the first appearance, so `speaker_07`
  // becomes `speaker_0`.
  const TWO = turns(['speaker_07', 0, 4], ['speaker_02', 4, 10]);

  it('take the turn that they overlap most, else the nearest, unless they are locked', async () => {
    const locked = line('system', 9, { speaker: 'speaker_5', speakerLocked: true });
    // The line at 3 starts in the first turn but overlaps the second more. The one at 50 lies past
    // all turns and takes the last. Without a timestamp there is no speaker.
    const lines = [
      line('system', 0),
      line('mic', 1),
      line('system', 3),
      line('system'),
      locked,
      line('system', 50),
    ];
    expect(speakersOf(await mergeWithTranscript(lines, TWO))).toEqual([
      'speaker_0',
      'you',
      'speaker_1',
      undefined,
      'speaker_5',
      'speaker_1',
    ]);
  });

  it('of a diarized microphone are the user where there is one voice', async () => {
    const merged = async (found: typeof TWO) =>
      speakersOf(
        await mergeWithTranscript([line('mic', 0), line('mic', 5), line('system', 5)], found, {
          diarizedSource: 'mic',
        }),
      );
    expect(await merged(TWO.slice(0, 1))).toEqual(['you', 'you', undefined]);
    expect(await merged(TWO)).toEqual(['speaker_0', 'speaker_1', undefined]);
  });

  // An echo is dropped only if it comes soon enough and something marks it as one; the same words
  // alone are not enough.
  it.each([
    [5, { hasBleedEvidence: true }, 1],
    [5, { suppressionReason: 'double_talk' }, 1],
    [7, { hasBleedEvidence: true }, 2],
    [5, {}, 2],
  ])('lose an echo %d seconds after the call with %o: %d stay', async (delay, gate, count) => {
    expect(await mergeWithTranscript([line('system', 0), line('mic', delay, gate)], [])).toHaveLength(count);
  });
});

it('spreads the sentences of a plain text over the turns', () => {
  // The first speaker has 70 of 110 seconds and gets two of the three sentences. The point in 3.5
  // must not end a sentence.
  const unsorted = turns(['speaker_1', 80, 120], ['speaker_0', 0, 70]);
  expect(
    formatSpeakerTranscript(mergeSpeakersWithText(unsorted, 'It is 3.5 now. That is good. So we agree?')),
  ).toBe(
    '[Speaker 1] 00:00 - 01:10\nIt is 3.5 now. That is good.\n\n[Speaker 2] 01:20 - 02:00\nSo we agree?',
  );
  expect(mergeSpeakersWithText([], 'Alone.', 90)).toEqual([
    { speaker: 'speaker_0', text: 'Alone.', start: 0, end: 90 },
  ]);
});
