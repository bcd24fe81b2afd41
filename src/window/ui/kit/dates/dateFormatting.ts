import { startOfDay } from '../../../../shared/home/days.ts';
import { DAY_MS, HOUR_MS, MINUTE_MS } from '../../../../shared/home/formats.ts';
import { timeZone } from '../../../../shared/home/timeZone.ts';
import { parseDbTimestamp } from '../../../../shared/storage/dbTimestamp.ts';
import type { Translate } from '../../../../shared/translate.ts';

const MONTH_AND_DAY = { month: 'short', day: 'numeric' } as const;
const WHOLE_DATE = { ...MONTH_AND_DAY, year: 'numeric' } as const;

const formats = new Map<string, Intl.DateTimeFormat>();

/** `toLocaleDateString` makes its format anew at each call, which a list of a hundred dates is slow for. */
export function formatDate(
  date: Date,
  locale: string | undefined,
  options: Intl.DateTimeFormatOptions,
): string {
  const key = JSON.stringify([locale, options, timeZone()]);
  const format = formats.get(key) ?? new Intl.DateTimeFormat(locale, options);
  formats.set(key, format);
  return format.format(date);
}

export { startOfDay };

/** An all-day event names a day and no instant: read as one, it would begin on the day before in the west. */
export function parseEventDate(text: string): Date | null {
  const [, year, month, day] = /^(\d{4})-(\d{2})-(\d{2})$/.exec(text) ?? [];
  const date = year ? new Date(Number(year), Number(month) - 1, Number(day)) : new Date(text);
  return Number.isNaN(date.getTime()) ? null : date;
}

/** What a format of this date needs beside the day: without its year any other date is taken for one of this year. */
export const yearUnlessThis = (date: Date): Intl.DateTimeFormatOptions =>
  date.getFullYear() === new Date().getFullYear() ? {} : { year: 'numeric' };

/** "Oct 3", with the year when it is not this one. Empty for a timestamp that cannot be read. */
export function formatShortDate(timestamp: string, locale?: string): string {
  const date = parseDbTimestamp(timestamp);
  return date ? formatDate(date, locale, { ...MONTH_AND_DAY, ...yearUnlessThis(date) }) : '';
}

/** "May 3, 2024 · 2:05 PM", in the way of the locale. */
export function formatNoteDate(timestamp: string, locale?: string): string {
  const date = parseDbTimestamp(timestamp);
  if (!date) return '';
  const time = formatDate(date, locale, { hour: 'numeric', minute: '2-digit' });
  return `${formatDate(date, locale, WHOLE_DATE)} · ${time}`;
}

const AGES = [
  { below: HOUR_MS, unit: MINUTE_MS, text: 'notes.list.minutesAgo' },
  { below: DAY_MS, unit: HOUR_MS, text: 'notes.list.hoursAgo' },
  { below: 7 * DAY_MS, unit: DAY_MS, text: 'notes.list.daysAgo' },
];

/** How old a timestamp is: "now", "5m", "3h", "6d", and from a week on its date. */
export function formatRelativeTime(timestamp: string, t: Translate, locale?: string): string {
  const date = parseDbTimestamp(timestamp);
  if (!date) return '';
  const age = Date.now() - date.getTime();
  if (age >= 0 && age < MINUTE_MS) return t('notes.list.timeNow');
  const step = age < 0 ? undefined : AGES.find(({ below }) => age < below);
  return step ? t(step.text, { count: Math.floor(age / step.unit) }) : formatShortDate(timestamp, locale);
}

/** The heading over everything of one day. */
export function formatDateGroup(moment: Date | string, t: Translate, locale?: string): string {
  const date = typeof moment === 'string' ? parseDbTimestamp(moment) : moment;
  if (!date) return '';
  const day = startOfDay(date).getTime();
  const now = new Date();
  if (day === startOfDay(now).getTime()) return t('controlPanel.history.dateGroups.today');
  if (day === startOfDay(now, -1).getTime()) return t('controlPanel.history.dateGroups.yesterday');
  return formatDate(date, locale, WHOLE_DATE);
}
