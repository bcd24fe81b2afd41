import { expect, it } from 'vitest';
import { hearTrack } from './hearTrack.ts';
import { isAudible, levelsBetween, loudnessFrames } from './loudness.ts';
import { SAMPLE_RATE } from './timedWords.ts';

it('puts a last word onto its sound that is told when that is over, and leaves an invented one out', async () => {
  const samples = new Int16Array(8 * SAMPLE_RATE).map((_, at) =>
    at < 2 * SAMPLE_RATE || at > 7.5 * SAMPLE_RATE ? 3000 * (at % 2) : 0,
  );
  const told = { we: 0.5, sold: 1.3, it: 2.3, 'all.': 5, Thank: 6, 'you.': 6.3, So: 7.2 };
  const words = Object.entries(told).map(([word, start]) => ({ word, start, end: start + 0.3 }));
  const ear = { missingLagSeconds: 0.24, hear: async () => words, close: () => undefined };
  const levels = loudnessFrames(samples, SAMPLE_RATE);
  const heard = await hearTrack({ samples, levels }, () => ear);
  expect(heard.map(({ word, start }) => [word, start])).toEqual([
    ['we', 0.74],
    ['sold', 1.54],
    ['it', 1.95],
    ['all.', 1.95],
    ['So', 7.2],
  ]);
  for (const { start, end } of heard) expect(levelsBetween(levels, start, end).some(isAudible)).toBe(true);
});
