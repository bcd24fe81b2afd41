/*
 * Checks the countdown of deleted notes against fixed times, and the filter for note ids.
 */
import { expect, it } from 'vitest';
import { sanitizeNoteIds, trashCountdown } from './noteTrash.ts';

/**
 * Months count from 0, so 2 is March. The times are local, as the calendar days are.
 */
const at = (...time: [number, number, number, number?, number?]) => new Date(...time).getTime();
const noon = at(2026, 2, 5, 12);
const HOUR = 3_600_000;

// After 29 days and an hour, -29.04 rounds up to -29, which leaves 1 of 30.
it.each([
  ['a minute', noon - 60_000, noon, { daysAgo: 0, daysLeft: 30 }],
  ['a late evening', at(2026, 2, 4, 23, 59), at(2026, 2, 5, 0, 1), { daysAgo: 1, daysLeft: 30 }],
  ['the last day', noon - (29 * 24 + 1) * HOUR, noon, { daysAgo: 29, daysLeft: 1 }],
  ['more than the whole time', noon - 40 * 24 * HOUR, noon, { daysAgo: 40, daysLeft: 0 }],
  ['a clock that was set back', noon + 48 * HOUR, noon, { daysAgo: 0, daysLeft: 30 }],
  ['an unreadable time', Number.NaN, noon, { daysAgo: 0, daysLeft: 30 }],
])('counts the days after %s', (_case, deletedAt, now, countdown) => {
  expect(trashCountdown(deletedAt, now)).toEqual(countdown);
});

it('takes only note ids, each once, up to a limit', () => {
  expect(sanitizeNoteIds([7, -1, 7, 2.5, '8', 0, null, 2 ** 53, 9])).toEqual([7, 9]);
  // The limit counts different ids, so the repeated 1 takes no room.
  expect(sanitizeNoteIds([1, 1, 2, 3], 2)).toEqual([1, 2]);
  expect(sanitizeNoteIds({ length: 1, 0: 5 })).toEqual([]);
});
