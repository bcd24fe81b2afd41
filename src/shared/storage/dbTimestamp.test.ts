/*
 * Checks the reading, the stored form and the zone test on the same values, so that the three
 * cannot drift apart.
 */
import { expect, test } from 'vitest';
import { hasExplicitTimeZone, parseDbTimestamp, toDbTimestamp } from './dbTimestamp.ts';

// "14:07-0230" is behind UTC, so it becomes 16:37. "25:00:00" has the right shape and fails only
// as a date. The "-03-05" of a bare date is no zone.
test.each([
  ['2024-03-05 14:07:09', '2024-03-05 14:07:09.000Z', false],
  [' 2024-03-05 14:07:09Z ', '2024-03-05 14:07:09.000Z', true],
  ['2024-03-05 14:07:09.250z', '2024-03-05 14:07:09.250Z', true],
  ['2024-03-05T14:07:09.500+01:00', '2024-03-05 13:07:09.500Z', true],
  ['2024-03-05T14:07-0230', '2024-03-05 16:37:00.000Z', true],
  ['2024-03-05', null, false],
  ['2024-03-05 25:00:00', null, false],
  ['yesterday', null, false],
  [' ', null, false],
  [1709647629, null, false],
  [undefined, null, false],
])('%j is the instant %j', (stored, instant, explicit) => {
  expect(toDbTimestamp(stored)).toBe(instant);
  expect(parseDbTimestamp(stored)?.toISOString().replace('T', ' ') ?? null).toBe(instant);
  expect(hasExplicitTimeZone(stored)).toBe(explicit);
});
