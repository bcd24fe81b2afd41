import type { InsightsDigest } from '../bridge/home.ts';
import { mailboxOf } from '../emailAddress.ts';
import { sumOf } from '../sumOf.ts';
import { MINUTE_MS } from './formats.ts';

type Person = InsightsDigest['people'][number];

const BOOK_MILESTONES = Object.entries({
  'The Little Prince': 17_000,
  'The Old Man and the Sea': 27_000,
  'Animal Farm': 30_000,
  'The Great Gatsby': 47_000,
  Frankenstein: 75_000,
  'Nineteen Eighty-Four': 89_000,
  'To Kill a Mockingbird': 100_000,
  'Pride and Prejudice': 122_000,
  'Jane Eyre': 183_000,
  'Moby-Dick': 206_000,
  'Anna Karenina': 350_000,
  'The Lord of the Rings': 481_000,
  'War and Peace': 587_000,
  'In Search of Lost Time': 1_267_000,
}).map(([title, words]) => ({ title, words }));

const TRACK_MARGIN = 1.07;
export const BUSIEST_HOURS = 2;
const MOST_BUSIEST_DAYS = 3;
/** Below 1, so that days which are alike make one stretch. */
const AREA_WEIGHT = 0.6;
const LEAST_MEETING_SECONDS_FOR_PACE = 300;
const MOST_MARKS = 30;

/** How far all that was said would fill well-known books. Positions run from 0 to 1. */
export function bookProgress(days: InsightsDigest['days']) {
  let total = 0;
  const running = days.map(({ date, youWords, dictationWords }) => {
    total += youWords + dictationWords;
    return { date, total };
  });
  if (total <= 0) return null;
  const passed = BOOK_MILESTONES.filter(({ words }) => words <= total);
  const [last, next] = [passed.at(-1), BOOK_MILESTONES[passed.length]];
  const scale = (next?.words ?? total) * TRACK_MARGIN;
  return {
    total,
    position: total / scale,
    last,
    next,
    passedOn: last && running.find((day) => day.total >= last.words)?.date,
    marks: [...passed.slice(-2), ...(next ? [next] : [])].map((book) => ({
      ...book,
      position: book.words / scale,
      isPassed: book !== next,
    })),
  };
}

/** From 7 to 20, and as much further as there was talk. */
export function activeHours(rhythm: number[][]): number[] {
  const hours = rhythm.flatMap((day) => day.flatMap((seconds, hour) => (seconds > 0 ? hour : [])));
  const first = Math.min(7, ...hours);
  return Array.from({ length: Math.max(20, ...hours) - first + 1 }, (_, column) => first + column);
}

export function busiestWindow(rhythm: number[][]) {
  let best: { hour: number; day: number; days: number; score: number } | null = null;
  for (let hour = 0; hour <= 24 - BUSIEST_HOURS; hour++) {
    const talk = rhythm.map((hours) => sumOf(hours.slice(hour, hour + BUSIEST_HOURS), Number));
    for (let day = 0; day < 7; day++) {
      for (let days = 1; days <= Math.min(MOST_BUSIEST_DAYS, 7 - day); days++) {
        const score = sumOf(talk.slice(day, day + days), Number) / (days * BUSIEST_HOURS) ** AREA_WEIGHT;
        if (score > (best?.score ?? 0)) best = { hour, day, days, score };
      }
    }
  }
  return best;
}

const PARTS_OF_DAY = [
  [5, 'insights.rhythm.parts.night'],
  [9, 'insights.rhythm.parts.earlyMorning'],
  [11.5, 'insights.rhythm.parts.midMorning'],
  [13.5, 'insights.rhythm.parts.midday'],
  [15.5, 'insights.rhythm.parts.earlyAfternoon'],
  [18, 'insights.rhythm.parts.lateAfternoon'],
  [22, 'insights.rhythm.parts.evening'],
] as const;

/** The key of its name. */
export const partOfDay = (hour: number): string =>
  (PARTS_OF_DAY.find(([end]) => hour < end) ?? PARTS_OF_DAY[0])[1];

export function talkingPace({ you, dictation }: Pick<InsightsDigest, 'you' | 'dictation'>) {
  if (you.seconds >= LEAST_MEETING_SECONDS_FOR_PACE && you.words > 0) {
    return { source: 'meetings', wpm: Math.round(you.words / (you.seconds / 60)) } as const;
  }
  const { spokenMs, coveredWords } = dictation;
  if (spokenMs < MINUTE_MS || coveredWords === 0) return null;
  return { source: 'dictation', wpm: Math.round(coveredWords / (spokenMs / MINUTE_MS)) } as const;
}

export function markUnitSeconds(mostSeconds: number): number {
  const hours = mostSeconds / 3600;
  return hours < 4 ? 900 : Math.ceil(hours / MOST_MARKS) * 3600;
}

export const personLabel = ({ name, email }: Person): string => name || mailboxOf(email ?? '');
