import { expect, test } from 'vitest';
import { normalizeRetentionDays, notesToExpire } from './retentionPolicy.ts';

test('only whole days from one to ten years are a policy', () => {
  const values = [1, 3650, 0, -5, 3651, 7.5, '30', null, undefined];
  expect(values.filter((value) => normalizeRetentionDays(value) !== null)).toEqual([1, 3650]);
});

test.each([
  ['changed just 30 days ago', '2026-02-03 12:00:00', null, false],
  ['changed a second earlier', '2026-02-03 11:59:59', null, true],
  ['changed then, told with its zone', '2026-02-03T12:59:59+01:00', null, true],
  ['changed then, told in milliseconds', Date.UTC(2026, 1, 3, 11), null, true],
  ['made long ago and changed at an unreadable time', 'yesterday', '2026-01-01 00:00:00', true],
  ['without a readable time', '', null, false],
])('a note %s', (_case, updated_at, created_at, expires) => {
  const now = Date.UTC(2026, 2, 5, 12);
  expect(notesToExpire([{ id: 7, updated_at, created_at }], 30, now)).toEqual(expires ? [7] : []);
  expect(notesToExpire([{ id: 7, updated_at, created_at }], null, now)).toEqual([]);
});
