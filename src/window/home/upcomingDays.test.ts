import { expect, test } from 'vitest';
import type { CalendarEvent } from '../../shared/bridge/calendarRecords.ts';
import { groupUpcomingByDay } from './upcomingDays.ts';

const event = (id: string, start: string, end: string) =>
  ({ id, start_time: `2031-03-${start}:00`, end_time: `2031-03-${end}:00` }) as CalendarEvent;

test('the coming days begin with today, and with what still runs', () => {
  const days = groupUpcomingByDay(
    [
      event('over', '04T09:00', '04T10:00'),
      event('night', '04T23:00', '05T09:00'),
      event('unreadable', 'x', 'x'),
      ...['07', '08', '09', '10', '11'].map((day) => event(day, `${day}T09:00`, `${day}T10:00`)),
    ],
    new Date('2031-03-05T08:00:00'),
  );
  expect(days.map(({ key, items }) => [key.slice(-2), ...items.map(({ id }) => id)])).toEqual([
    ['05', 'night'],
    ['07', '07'],
    ['08', '08'],
    ['09', '09'],
    ['10', '10'],
  ]);
  expect(
    groupUpcomingByDay([event('over', '04T09:00', '04T10:00')], new Date('2031-03-05T08:00:00')),
  ).toEqual([]);
});
