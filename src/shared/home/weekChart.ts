import type { HomeDay } from '../bridge/home.ts';
import { recordedCount, speakingMs } from './days.ts';
import { MINUTE_MS } from './formats.ts';

export type WeekChartMode = 'words' | 'meetings' | 'combined';

export interface WeekChartPoint {
  date: string;
  cx: number;
  value: number;
  state: 'past' | 'today' | 'future';
  /** Null for a day without a bar. */
  top: number | null;
  /** Where the meetings' part of a combined bar begins. */
  split: number | null;
}

/** A day without anything is a dot, and a bar grows out of the dot's place. */
export const WEEK_CHART_GEOMETRY = {
  width: 320,
  height: 132,
  firstX: 23,
  lastX: 303,
  highest: 23,
  base: 118,
  radius: 6,
  labelY: 132,
} as const;

const { firstX, lastX, highest, base, radius } = WEEK_CHART_GEOMETRY;
const MIN_BAR_HEIGHT = 3 * radius;
/** Of today's value, which stands above its bar. */
const VALUE_HEIGHT = 20;

/** The least full scale keeps one short dictation from looking like a great day. */
const MODES: Readonly<Record<WeekChartMode, { leastScale: number; measure(day: HomeDay): number }>> = {
  words: { leastScale: 100, measure: ({ words }) => words },
  meetings: { leastScale: 5 * MINUTE_MS, measure: ({ meetingMs }) => meetingMs },
  combined: { leastScale: 5 * MINUTE_MS, measure: (day) => day.meetingMs + speakingMs(day) },
};

const toHundredths = (value: number): number => Math.round(value * 100) / 100;

export const weekChartValue = (day: HomeDay, mode: WeekChartMode): number => MODES[mode].measure(day);

export function weekChartMode(week: HomeDay): WeekChartMode | null {
  const hasRecorded = week.meetingMs > 0 || recordedCount(week) > 0;
  if (week.words > 0) return hasRecorded ? 'combined' : 'words';
  return hasRecorded ? 'meetings' : null;
}

function stateOf(date: string, today: string): WeekChartPoint['state'] {
  if (date === today) return 'today';
  return date < today ? 'past' : 'future';
}

export function buildWeekChartPoints(
  days: readonly HomeDay[],
  today: string,
  mode: WeekChartMode,
): WeekChartPoint[] {
  const { leastScale, measure } = MODES[mode];
  const scale = Math.max(leastScale, ...days.map(measure));
  const step = (lastX - firstX) / Math.max(1, days.length - 1);
  return days.map((day, index) => {
    const value = measure(day);
    const state = stateOf(day.date, today);
    const hasBar = value > 0 && state !== 'future';
    const height = Math.max(MIN_BAR_HEIGHT, (value / scale) * (base - highest));
    return {
      date: day.date,
      cx: toHundredths(firstX + index * step),
      value,
      state,
      top: hasBar ? base - height : null,
      split: hasBar && mode === 'combined' ? toHundredths(base - height * (day.meetingMs / value)) : null,
    };
  });
}

/** Where the drawing begins: a quiet week leaves no hole above its bars. */
export const weekChartTop = (points: readonly WeekChartPoint[]): number =>
  Math.max(0, Math.min(...points.map(({ top }) => top ?? base)) - VALUE_HEIGHT);

/** One active day alone is no peak. */
export function peakDay(days: readonly HomeDay[], mode: WeekChartMode): string | null {
  const { measure } = MODES[mode];
  const active = days.filter((day) => measure(day) > 0);
  return active.length < 2
    ? null
    : active.reduce((peak, day) => (measure(day) > measure(peak) ? day : peak)).date;
}
