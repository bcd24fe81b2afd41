/*
 * Builds the one-line summary of a label from its overview: counts, total time and the span of
 * dates, joined by " · ". Parts that do not apply come out as false or an empty string, and the
 * filter before the join drops them, so no stray separator appears. Stored times pass through
 * `formatStoredTime`, whose empty answer for an unreadable time is what lets the date part vanish.
 */
import type { LabelOverview } from '../../../shared/bridge/labelRecords.ts';
import { parseDbTimestamp } from '../../../shared/storage/dbTimestamp.ts';
import type { Translate } from '../../../shared/translate.ts';

export const WHOLE_DATE: Intl.DateTimeFormatOptions = { month: 'short', day: 'numeric', year: 'numeric' };

/** Empty for a time that cannot be read. */
export const formatStoredTime = (
  stored: string | null,
  locale: string | undefined,
  format = WHOLE_DATE,
): string => parseDbTimestamp(stored)?.toLocaleString(locale, format) ?? '';

/**
 * Below an hour it tells whole minutes, from there on hours to one decimal: 34200 / 360 = 95, so
 * 9.5. The number picks the plural form, while `hours` is the text in the user's locale.
 */
function labelTotalDuration(seconds: number, t: Translate, locale?: string): string {
  if (seconds < 3600) return t('labels.summary.minutes', { count: Math.round(seconds / 60) });
  const count = Math.round(seconds / 360) / 10;
  return t('labels.summary.hours', { count, hours: count.toLocaleString(locale) });
}

/**
 * Compares the formatted days, not the times, so two notes of one day give a single date. If only
 * one end can be read, that one stands alone.
 */
function labelDateSpan({ firstAt, lastAt }: LabelOverview, t: Translate, locale?: string): string {
  const [from, to] = [formatStoredTime(firstAt, locale), formatStoredTime(lastAt, locale)];
  return from && to && from !== to ? t('labels.summary.span', { from, to }) : from || to;
}

/** "12 meetings · 2 notes · 9.5 hours · Mar 3, 2024 to May 1, 2024". */
export const labelSummaryLine = (overview: LabelOverview, t: Translate, locale?: string): string =>
  [
    t('labels.summary.meetings', { count: overview.meetings }),
    overview.otherNotes > 0 && t('notes.spaces.noteCount', { count: overview.otherNotes }),
    overview.totalSeconds > 0 && labelTotalDuration(overview.totalSeconds, t, locale),
    labelDateSpan(overview, t, locale),
  ]
    .filter(Boolean)
    .join(' · ');
