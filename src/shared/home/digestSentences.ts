import type { HomeDay, InsightsDigest } from '../bridge/home.ts';
import type { Translate } from '../translate.ts';
import { type DictationTotals, LEAST_SAVED_MS, recordedCount, timeSavedMs } from './days.ts';
import { counted, formatDurationLong } from './formats.ts';

const UNIT_TEXTS = {
  words: 'home.units.words',
  orvanes: 'home.units.orvanes',
  meetings: 'home.units.meetings',
  recordings: 'home.units.recordings',
  people: 'home.units.people',
} as const;

type DigestUnit = keyof typeof UNIT_TEXTS;
export type DigestValue = { unit: 'duration'; ms: number } | { unit: DigestUnit; count: number };

export interface DigestSentence {
  key: string;
  values: Record<string, DigestValue>;
}

/** "1,234 words". */
export const formatUnits = (unit: DigestUnit, count: number, t: Translate, locale?: string): string =>
  t(UNIT_TEXTS[unit], counted(count, locale));

export const formatDigestValue = (value: DigestValue, t: Translate, locale?: string): string =>
  value.unit === 'duration'
    ? formatDurationLong(value.ms, t, locale)
    : formatUnits(value.unit, value.count, t, locale);

const duration = (ms: number): DigestValue => ({ unit: 'duration', ms });
const words = (count: number): DigestValue => ({ unit: 'words', count });

function dictationSentence(
  totals: DictationTotals & { orvanes: number },
  typingWpm: number,
  keys: { withSaved: string; plain: string },
): DigestSentence {
  const values: DigestSentence['values'] = {
    words: words(totals.words),
    orvanes: { unit: 'orvanes', count: totals.orvanes },
  };
  const saved = timeSavedMs(totals, typingWpm);
  return saved >= LEAST_SAVED_MS
    ? { key: keys.withSaved, values: { ...values, saved: duration(saved) } }
    : { key: keys.plain, values };
}

function recordedSentences(key: string, day: HomeDay): DigestSentence[] {
  const count = recordedCount(day);
  const recorded: DigestValue = { unit: day.recordings > 0 ? 'recordings' : 'meetings', count };
  return count > 0 ? [{ key, values: { recorded, duration: duration(day.meetingMs) } }] : [];
}

export function buildHomeSummary(figures: {
  today: HomeDay;
  week: HomeDay;
  typingWpm: number;
}): DigestSentence[] {
  const { today, week, typingWpm } = figures;
  if (today.words > 0) {
    const keys = { withSaved: 'home.summary.dictations', plain: 'home.summary.dictationsNoSaved' };
    return [
      dictationSentence(today, typingWpm, keys),
      ...recordedSentences('home.summary.alsoRecorded', today),
    ];
  }
  if (recordedCount(today) > 0) return recordedSentences('home.summary.recordedOnly', today);
  if (week.words > 0) return [{ key: 'home.summary.quietWeekWords', values: { words: words(week.words) } }];
  if (recordedCount(week) > 0) return recordedSentences('home.summary.quietWeekRecorded', week);
  return [{ key: 'home.summary.quiet', values: {} }];
}

export function insightsSummarySentences(
  { meetings, you, dictation }: Pick<InsightsDigest, 'meetings' | 'you' | 'dictation'>,
  typingWpm: number,
): DigestSentence[] {
  const sentences: DigestSentence[] = [];
  if (meetings.count > 0) {
    sentences.push({
      key: 'insights.summary.meetings',
      values: {
        duration: duration(meetings.seconds * 1000),
        meetings: { unit: 'meetings', count: meetings.count },
        words: words(you.words),
      },
    });
  } else if (you.words > 0) {
    sentences.push({ key: 'insights.summary.recordings', values: { words: words(you.words) } });
  }
  if (dictation.words > 0) {
    const keys = { withSaved: 'insights.summary.dictationSaved', plain: 'insights.summary.dictation' };
    sentences.push(dictationSentence(dictation, typingWpm, keys));
  }
  return sentences;
}
