import type { CalendarEvent } from '../bridge/calendarRecords.ts';

/** Epoch milliseconds. */
export interface Interval {
  start: number;
  end: number;
}

const DATE_ONLY = /^(\d{4})-(\d\d)-(\d\d)$/;

/** The local midnight at which a day begins; null for a day that no calendar has. */
export function parseLocalDateOnly(text: string): number | null {
  const [year = 0, month = 0, day = 0] = DATE_ONLY.exec(text)?.slice(1).map(Number) ?? [];
  const date = new Date(2000, 0, 1);
  date.setFullYear(year, month - 1, day);
  return date.getMonth() === month - 1 && date.getDate() === day ? date.getTime() : null;
}

/** An event of whole days means the days of wherever the user is. */
export function parseEventTime(value: unknown, isAllDay: boolean): number | null {
  if (typeof value !== 'string') return null;
  if (isAllDay && DATE_ONLY.test(value)) return parseLocalDateOnly(value);
  const time = Date.parse(value);
  return Number.isNaN(time) ? null : time;
}

export function intervalOf(
  event: Pick<CalendarEvent, 'start_time' | 'end_time' | 'is_all_day'>,
): Interval | null {
  const start = parseEventTime(event.start_time, Boolean(event.is_all_day));
  const end = parseEventTime(event.end_time, Boolean(event.is_all_day));
  return start === null || end === null ? null : { start, end };
}
