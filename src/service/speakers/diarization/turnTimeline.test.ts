import { expect, test } from 'vitest';
import { TurnTimeline } from './turnTimeline.ts';

const turn = (speaker: string, start: number, end: number) => ({ speaker, start, end });

/** A long turn that others fall into, then a pause. */
const timeline = new TurnTimeline([turn('b', 2, 3), turn('a', 0, 10), turn('c', 4, 5), turn('d', 20, 22)]);

test.each([
  [2.5, 'a'],
  [9, 'a'],
  [15, 'a'],
  [15.1, 'd'],
  [40, 'd'],
])('nearest to second %d speaks %s', (time, speaker) => {
  expect(timeline.nearest(time)?.speaker).toBe(speaker);
});

test.each([
  [2, 4, 'a'],
  [9, 21.5, 'd'],
  [11, 12, 'a'],
])('from second %d to %d mostly speaks %s', (from, to, speaker) => {
  expect(timeline.fillingMost(from, to)?.speaker).toBe(speaker);
});

test('nobody speaks far from every turn, nor where there is none', () => {
  expect([timeline.speakerAt(11, 1), timeline.speakerAt(11, 0.9)]).toEqual(['a', null]);
  expect(new TurnTimeline([]).speakerAt(0, 9)).toBeNull();
});
