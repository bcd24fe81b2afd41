import type { HomeDay } from '../bridge/home.ts';
import { sumOf } from '../sumOf.ts';
import { MINUTE_MS } from './formats.ts';

export type DictationTotals = Pick<HomeDay, 'words' | 'spokenMs' | 'coveredWords'>;

/** For words whose speaking time nobody measured. */
export const SPOKEN_WORDS_PER_MINUTE = 150;
const DEFAULT_TYPING_WORDS_PER_MINUTE = 40;
/** Less is not worth a sentence. */
export const LEAST_SAVED_MS = MINUTE_MS;

/** Local midnight, some calendar days from the given one. A day on which the clocks change is not 24 hours long. */
export const startOfDay = (date: Date, days = 0): Date =>
  new Date(date.getFullYear(), date.getMonth(), date.getDate() + days);

export const startOfWeek = (date: Date, weekStartsOn: number): Date =>
  startOfDay(date, -((((date.getDay() - weekStartsOn) % 7) + 7) % 7));

/** Local noon, which is on that day whatever the clocks do. */
export function parseDayKey(key: string): Date {
  const [year = Number.NaN, month, day] = key.split('-').map(Number);
  return new Date(year, (month || 1) - 1, day || 1, 12);
}

export function sumDailyStats(days: readonly HomeDay[]): HomeDay {
  const sum = (field: Exclude<keyof HomeDay, 'date'>) => sumOf(days, (day) => day[field]);
  return {
    date: days[0]?.date ?? '',
    words: sum('words'),
    orvanes: sum('orvanes'),
    spokenMs: sum('spokenMs'),
    coveredWords: sum('coveredWords'),
    meetings: sum('meetings'),
    recordings: sum('recordings'),
    meetingMs: sum('meetingMs'),
  };
}

export const recordedCount = ({ meetings, recordings }: HomeDay): number => meetings + recordings;

const speakingMinutes = ({ words, spokenMs, coveredWords }: DictationTotals): number =>
  spokenMs / MINUTE_MS + Math.max(0, words - coveredWords) / SPOKEN_WORDS_PER_MINUTE;

export const speakingMs = (totals: DictationTotals): number =>
  Math.round(speakingMinutes(totals) * MINUTE_MS);

export const typingSpeed = (setting: number): number =>
  Number.isFinite(setting) && setting > 0 ? setting : DEFAULT_TYPING_WORDS_PER_MINUTE;

export const timeSavedMs = (totals: DictationTotals, typingWpm: number): number =>
  Math.max(0, (totals.words / typingSpeed(typingWpm) - speakingMinutes(totals)) * MINUTE_MS);
