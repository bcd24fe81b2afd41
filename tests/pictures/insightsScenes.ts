/*
 * Pictures the insights page with a made-up month that fills its cards, once wide and once narrow.
 * Both scenes get the same digest as their answer and differ in size and in the text they scroll
 * to. Dates and amounts are fixed, which keeps the pictures the same from run to run.
 */
import type { InsightsDigest } from '../../src/shared/bridge/home.ts';
import { goTo, type Scene } from './scene.ts';

/**
 * In seconds, like the `seconds` fields below.
 */
const HOUR = 3600;
/**
 * Order matters: each place halves the amounts of the one before, so the meetings run 32, 16, 8,
 * 4, 2. A seventh name would get none.
 */
const PEOPLE = ['Ana Ruiz', 'Jonas Weber', 'Mei Tanaka', 'Maximiliane von Hohenberg-Lindqvist', 'Tomas Berg'];
/**
 * Counted down likewise, from 48 to 3.
 */
const NEW_WORDS = ['Northlight', 'Lindqvist', 'Tessaly', 'Brightmoor', 'Quillon'];

/** Working days with a swell before noon and a smaller one after it. */
const talkAt = (day: number, hour: number) =>
  day < 5 && hour > 7 && hour < 19 ? HOUR * ((day % 4) + 2) * (1.2 + Math.cos((hour - 10.5) * 1.2)) : 0;

/** More than the lived-in home holds: every card has something to tell. */
const BUSY_MONTH: InsightsDigest = {
  range: 'month',
  start: '2024-10-01T00:00:00.000Z',
  end: '2024-10-30T12:00:00.000Z',
  you: { words: 24_100, seconds: 9_400 },
  dictation: { words: 7_300, orvanes: 212, spokenMs: 2_900_000, coveredWords: 7_300 },
  days: [{ date: '2024-10-28', youWords: 24_100, dictationWords: 7_300 }],
  rhythm: Array.from({ length: 7 }, (_, day) => Array.from({ length: 24 }, (_, hour) => talkAt(day, hour))),
  fillers: ['um', 'you know', 'like', 'kind of'].map((phrase, rank) => ({ phrase, count: 240 >> rank })),
  people: PEOPLE.map((name, rank) => ({
    name,
    email: null,
    meetings: 32 >> rank,
    seconds: (29 * HOUR) >> rank,
  })),
  newWords: NEW_WORDS.map((word, rank) => ({ word, count: 48 >> rank, notes: 3 })),
  corrections: [{ heard: 'Harber', name: 'Harbour', count: 14 }],
  meetings: {
    count: 41,
    seconds: 36 * HOUR,
    oneOnOne: { count: 17, youShare: 0.48 },
    group: { count: 24, youShare: 0.21 },
  },
};

const busyMonth = (name: string, size: Scene['size'], lastSeen: string): Scene => ({
  name,
  size,
  answers: { getInsightsDigest: BUSY_MONTH },
  async show(panel) {
    await goTo(panel, 'Insights');
    // Aligns the text with the lower edge, so the picture shows the cards that lead up to it.
    await panel.getByText(lastSeen).evaluate((text) => text.scrollIntoView({ block: 'end' }));
  },
});

export const INSIGHTS_SCENES: Scene[] = [
  busyMonth('insights-busy', [1600, 900], 'Your busiest hours'),
  busyMonth('insights-narrow', [460, 800], 'Each mark is'),
];
