/*
 * Runs hearTrack on synthetic tracks with stub recognisers, so that the expected times and words
 * follow from the code alone. Samples alternate between 0 and a peak, which sets the loudness of a
 * stretch, and loudnessFrames turns them into the levels that decide which words stay and where
 * they land.
 */
import { expect, it } from 'vitest';
import { type HeardPiece, hearTrack } from './hearTrack.ts';
import { isAudible, levelsBetween, loudnessFrames } from './loudness.ts';
import { SAMPLE_RATE } from './timedWords.ts';

// "it" and "all." both land at 1.95, the middle of the last audible frame (19). "it" gets there
// within the 1.5 seconds of an unfinished sentence, "all." within the 30 of a sentence end. After
// that end "Thank" has a reach of 0.6 and finds silence.
it('puts a last word onto its sound that is told when that is over, and leaves an invented one out', async () => {
  const samples = new Int16Array(8 * SAMPLE_RATE).map((_, at) =>
    at < 2 * SAMPLE_RATE || at > 7.5 * SAMPLE_RATE ? 3000 * (at % 2) : 0,
  );
  const told = { we: 0.5, sold: 1.3, it: 2.3, 'all.': 5, Thank: 6, 'you.': 6.3, So: 7.2 };
  const words = Object.entries(told).map(([word, start]) => ({ word, start, end: start + 0.3 }));
  const ear = { missingLagSeconds: 0.24, hear: async () => words };
  const levels = loudnessFrames(samples, SAMPLE_RATE);
  const heard = await hearTrack({ samples, levels }, ear);
  expect(heard.map(({ word, start }) => [word, start])).toEqual([
    ['we', 0.74],
    ['sold', 1.54],
    ['it', 1.95],
    ['all.', 1.95],
    ['So', 7.2],
  ]);
  for (const { start, end } of heard) expect(levelsBetween(levels, start, end).some(isAudible)).toBe(true);
});

it('keeps what a Japanese sentence without its mark goes on with after its sound', async () => {
  const samples = new Int16Array(8 * SAMPLE_RATE).map((_, at) =>
    at < 2 * SAMPLE_RATE ? 3000 * (at % 2) : 0,
  );
  // Without the long reach for words that stand together, 始め would look back from 4.5 to 3.0, find
  // silence and be dropped.
  const told = { 会議: 0.5, を: 1.3, 始め: 4.5, ます: 5 };
  const hear = async () => Object.entries(told).map(([word, start]) => ({ word, start, end: start + 0.3 }));
  const track = { samples, levels: loudnessFrames(samples, SAMPLE_RATE) };
  const heard = await hearTrack(track, { missingLagSeconds: 0, hear });
  expect(heard.map(({ word }) => word)).toEqual(Object.keys(told));
});

it('hears no piece again that it knows, and comes to the same words', async () => {
  const samples = new Int16Array(70 * SAMPLE_RATE).map((_, at) => 3000 * (at % 2));
  const track = { samples, levels: loudnessFrames(samples, SAMPLE_RATE) };
  const pieces: HeardPiece[] = [];
  let heard = 0;
  const ear = {
    missingLagSeconds: 0,
    hear: async () => [{ start: 1, end: 1.5, word: `${++heard}` }],
  };
  const onHeard = (_part: number, piece: HeardPiece) => void pieces.push(piece);
  const words = await hearTrack(track, ear, { onHeard });
  const known = pieces.slice(0, -1);
  // The counter goes back to the number of known pieces, so the one piece heard again gets the
  // same word as before.
  heard = known.length;
  expect(await hearTrack(track, ear, { known, onHeard })).toEqual(words);
  expect([heard, pieces.length]).toEqual([known.length + 1, known.length + 2]);
});

it.each([
  ['hears on where a recogniser ended before the sound did', true, 100, [['So'], ['it', 'is.']], 'So it is.'],
  ['hears music no further than a few inventions', true, 100, Array(9).fill(['you']), 'you you you you'],
  ['hears no steady noise again', true, 2000, [['So'], ['you']], 'So'],
  ['leaves it at what a recogniser says that never ends early', false, 100, [['So'], ['it', 'is.']], 'So'],
])('%s', async (_case, endsEarly, pause, answers, words) => {
  // A peak of 100 is sound but not audible, so the pauses count as noise below the speech. A peak
  // of 2000 lies just 3.5 dB under 3000, less than LEAST_RISE_DB, and no rest is heard.
  const isPause = (at: number) => at % SAMPLE_RATE < SAMPLE_RATE / 4;
  const samples = new Int16Array(29 * SAMPLE_RATE).map((_, at) => (isPause(at) ? pause : 3000) * (at % 2));
  // Times count from the start of the piece: after "So" ends at 4.5 the rest begins at 5.1, which
  // puts "it" at 9.1. Once the answers run out, an empty one ends the search.
  const hear = async () =>
    (answers.shift() ?? []).map((word: string, at: number) => ({ word, start: 4 + at, end: 4.5 + at }));
  const track = { samples, levels: loudnessFrames(samples, SAMPLE_RATE) };
  const heard = await hearTrack(track, { missingLagSeconds: 0, endsEarly, hear });
  expect(heard.map(({ word }) => word).join(' ')).toBe(words);
});
