/*
 * Checks how `TimeIndex` finds turns by time: the nearest, the one that fills most of a span,
 * those within a distance and those that touch a span.
 */
import { expect, test } from 'vitest';
import { TimeIndex } from './timeIndex.ts';

const turn = (speaker: string, start: number, end: number) => ({ speaker, start, end });

/** A long turn that others fall into, then a pause. */
const turns = new TimeIndex([turn('b', 2, 3), turn('a', 0, 10), turn('c', 4, 5), turn('d', 20, 22)]);

// Second 15 lies five seconds from both "a" and "d", and the earlier turn wins the tie.
test.each([
  [2.5, 'a'],
  [9, 'a'],
  [15, 'a'],
  [15.1, 'd'],
  [40, 'd'],
])('nearest to second %d speaks %s', (time, speaker) => {
  expect(turns.nearest(time)?.speaker).toBe(speaker);
});

// From 9 to 21.5, "a" fills 1 second and "d" 1.5. From 11 to 12 nobody speaks, so the nearest turn
// answers.
test.each([
  [2, 4, 'a'],
  [9, 21.5, 'd'],
  [11, 12, 'a'],
])('from second %d to %d mostly speaks %s', (from, to, speaker) => {
  expect(turns.fillingMost(from, to)?.speaker).toBe(speaker);
});

test('nobody speaks far from every turn, nor where there is none', () => {
  expect([turns.near(11, 1)?.speaker, turns.near(11, 0.9)]).toEqual(['a', undefined]);
  expect(new TimeIndex([]).nearest(0)).toBeUndefined();
});

test('an edge is enough to touch a time', () => {
  // "b" ends at 3 and "c" begins at 4. The result is ordered by start, not as the turns were
  // passed in.
  expect(turns.touching(3, 4).map(({ speaker }) => speaker)).toEqual(['a', 'b', 'c']);
  expect(turns.touching(11, 19)).toEqual([]);
});
