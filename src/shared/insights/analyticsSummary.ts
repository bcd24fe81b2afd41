import type { AnalyticsDailyBucket, AnalyticsSummary } from '../bridge/home.ts';
import { DAY_MS, MINUTE_MS } from '../home/formats.ts';
import { sumOf } from '../sumOf.ts';
import { localDateKey } from './analytics.ts';

export interface AnalyticsDay extends AnalyticsDailyBucket {
  /** The words of the dictations whose spoken time is known. */
  coveredWords: number;
}

const MOST_DAILY_BUCKETS = 366;

/** A date key reads as midnight in UTC, so no time zone has a say in it. */
const dayNumber = (dateKey: string): number => Math.floor(Date.parse(dateKey) / DAY_MS);

/** A streak lasts through a day on which nothing was dictated yet. */
export function calculateStreaks(dates: readonly string[], today: string) {
  const days = [...new Set(dates)].sort().map(dayNumber);
  let [run, longestStreakDays] = [0, 0];
  days.forEach((day, index) => {
    run = days[index - 1] === day - 1 ? run + 1 : 1;
    longestStreakDays = Math.max(longestStreakDays, run);
  });
  const isAlive = dayNumber(today) - (days.at(-1) ?? 0) <= 1;
  return { currentStreakDays: isAlive ? run : 0, longestStreakDays };
}

export function summarizeAnalyticsDays(
  rows: readonly AnalyticsDay[],
  today = localDateKey(),
): AnalyticsSummary {
  const days = rows.toSorted((a, b) => (a.date < b.date ? -1 : 1));
  const totalWords = sumOf(days, ({ words }) => words);
  const covered = sumOf(days, ({ coveredWords }) => coveredWords);
  const totalSpokenDurationMs = sumOf(days, ({ spokenDurationMs }) => spokenDurationMs);
  return {
    totalWords,
    totalDictations: sumOf(days, ({ dictations }) => dictations),
    totalSpokenDurationMs,
    averageWpm: totalSpokenDurationMs > 0 ? Math.round((covered * MINUTE_MS) / totalSpokenDurationMs) : null,
    wpmCoveragePercent: totalWords > 0 ? Math.round((covered / totalWords) * 100) : 0,
    ...calculateStreaks(
      days.map(({ date }) => date),
      today,
    ),
    daily: days.slice(-MOST_DAILY_BUCKETS).map(({ coveredWords: _covered, ...bucket }) => bucket),
  };
}

/** Every local date from the first up to the last. They are stepped at noon, which no change of the clocks skips. */
export function dateKeysBetween(first: Date, last: Date): string[] {
  const keyOf = (days: number) =>
    localDateKey(new Date(first.getFullYear(), first.getMonth(), first.getDate() + days, 12));
  return Array.from({ length: dayNumber(localDateKey(last)) - dayNumber(keyOf(0)) + 1 }, (_, days) =>
    keyOf(days),
  );
}
