import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { formatClockTime } from '../../../../shared/home/formats.ts';
import {
  formatDateGroup,
  formatNoteDate,
  formatRelativeTime,
  formatShortDate,
  parseEventDate,
} from './dateFormatting.ts';
import { groupItemsByDate } from './dateGrouping.ts';

const NOW = new Date(2024, 4, 15, 12);
const t = (key: string, values?: Record<string, string | number>) =>
  `${key.split('.').at(-1)}${values ? ` ${values.count}` : ''}`;

/** As the database keeps it, some seconds or days before now. */
const secondsAgo = (seconds: number) =>
  new Date(NOW.getTime() - seconds * 1000).toISOString().slice(0, 19).replace('T', ' ');
const daysAgo = (days: number, hour = 12) =>
  new Date(2024, 4, 15 - days, hour).toISOString().slice(0, 19).replace('T', ' ');

beforeEach(() => {
  vi.useFakeTimers({ now: NOW, toFake: ['Date'] });
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllEnvs();
});

test('an all-day event keeps its day west of Greenwich', () => {
  vi.stubEnv('TZ', 'America/Los_Angeles');
  expect(parseEventDate('2024-03-10')).toEqual(new Date(2024, 2, 10));
  expect(parseEventDate('2024-03-10T10:00:00Z')?.toISOString()).toBe('2024-03-10T10:00:00.000Z');
  expect(parseEventDate('')).toBeNull();
});

test('after a journey every time is that of the new place', async () => {
  const told: string[][] = [];
  for (const place of ['Europe/Berlin', 'Africa/Johannesburg']) {
    vi.stubEnv('TZ', place);
    await Promise.resolve();
    const times = ['2024-07-01 12:00:00', '2024-01-01 12:00:00'].flatMap((time) => [
      formatNoteDate(time, 'en').replace(/.* · /, ''),
      formatClockTime(Date.parse(`${time}Z`), 'en'),
    ]);
    told.push(times.map((time) => time.replace('\u202f', ' ')));
  }
  expect(told).toEqual([
    ['2:00 PM', '2:00 PM', '1:00 PM', '1:00 PM'],
    ['2:00 PM', '2:00 PM', '2:00 PM', '2:00 PM'],
  ]);
});

test.each([
  [59, 'timeNow'],
  [61 * 60, 'hoursAgo 1'],
  [59 * 60 + 59, 'minutesAgo 59'],
  [(6 * 24 + 23) * 3600, 'daysAgo 6'],
  [7 * 24 * 3600, 'May 8'],
  [-300, 'May 15'],
])('%i seconds ago reads %s', (seconds, text) => {
  expect(formatRelativeTime(secondsAgo(seconds), t, 'en')).toBe(text);
});

test('only another year is named', () => {
  expect([secondsAgo(0), '2023-10-03 12:00:00', 'soon'].map((time) => formatShortDate(time, 'en'))).toEqual([
    'May 15',
    'Oct 3, 2023',
    '',
  ]);
});

test('a note says when it was written, to the minute', () => {
  const shown = formatNoteDate(daysAgo(0, 14), 'en').replaceAll('\u202f', ' ');
  expect([shown, formatNoteDate('soon')]).toEqual(['May 15, 2024 · 2:00 PM', '']);
});

test('days are named from here, at any hour', () => {
  expect([daysAgo(0, 0), daysAgo(1, 23), daysAgo(2)].map((time) => formatDateGroup(time, t, 'en'))).toEqual([
    'today',
    'yesterday',
    'May 13, 2024',
  ]);
});

describe('a list in groups', () => {
  const groups = (times: string[], olderByMonth?: boolean) =>
    groupItemsByDate(times, (time) => time, t, { olderByMonth, locale: 'en' });

  test('has the newest first, and keeps its own order within them', () => {
    const [week, today, eighth, late, yesterday] = [
      daysAgo(7, 0),
      daysAgo(0, 1),
      daysAgo(8, 23),
      daysAgo(0, 11),
      daysAgo(1),
    ];
    expect(groups([week, today, eighth, late, yesterday])).toEqual([
      { label: 'today', items: [today, late] },
      { label: 'yesterday', items: [yesterday] },
      { label: 'previousWeek', items: [week] },
      { label: 'older', items: [eighth] },
    ]);
  });

  test('can have a group for each older month, with unreadable dates at the end', () => {
    const [april, march, may] = [daysAgo(20), daysAgo(60), daysAgo(10)];
    expect(groups(['soon', march, april, may], true)).toEqual([
      { label: 'May 2024', items: [may] },
      { label: 'April 2024', items: [april] },
      { label: 'March 2024', items: [march] },
      { label: 'older', items: ['soon'] },
    ]);
  });
});
