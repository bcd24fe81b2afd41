import type { DiarizationSegment } from '../../bridge/speakerRecords.ts';
import { parseEngineId } from '../engineIds.ts';

/** Every engine reads one channel of 16-bit samples at this rate. */
export const SAMPLE_RATE = 16_000;

/** The built-in engine reports a word this long after its onset, and the aligner's windows are tuned to that. */
export const FLUID_EMISSION_LAG_SECONDS = 0.24;

/** One recognised word with its punctuation, in seconds from the first sample of its track. */
export interface TimedWord {
  start: number;
  end: number;
  word: string;
  /** It is a whole line, which its provider timed as one. */
  isLine?: true;
}

/** When its sound begins. By the time that is told, whoever answers may be speaking. */
export const onsetOf = ({ start, isLine }: TimedWord): number =>
  isLine ? start : start - FLUID_EMISSION_LAG_SECONDS;

export const isTimedWord = (value: unknown): value is TimedWord => {
  const { start, end, word } = Object(value);
  return Number.isFinite(start) && Number.isFinite(end) && typeof word === 'string';
};

export const isSpeakerTurn = (value: unknown): value is DiarizationSegment => {
  const { start, end, speaker } = Object(value);
  return Number.isFinite(start) && Number.isFinite(end) && typeof speaker === 'string';
};

/** Also within quotation marks or brackets that close after it. */
export const endsSentence = ({ word }: Pick<TimedWord, 'word'>): boolean =>
  /[.!?…。！？]["'”’»）)]*$/.test(word);

export const toMillisecond = (seconds: number) => Math.round(seconds * 1000) / 1000;

export function shiftWords(words: TimedWord[], seconds: number): TimedWord[] {
  if (seconds === 0) return words;
  return words.map((word) => {
    const start = Math.max(0, word.start + seconds);
    return { ...word, start: toMillisecond(start), end: toMillisecond(Math.max(start, word.end + seconds)) };
  });
}

/** Qwen's words are timed on the speech itself, so they lack the lag that the aligner expects. */
const ALIGNER_CLOCK_OFFSETS: Readonly<Record<string, number>> = {
  fluid: 0,
  qwen: FLUID_EMISSION_LAG_SECONDS,
};

export const alignerClockOffset = (engineId: string): number =>
  ALIGNER_CLOCK_OFFSETS[parseEngineId(engineId)?.provider ?? ''] ?? 0;

/** `applied` is the offset that cached words carry already. */
export const toAlignerClock = (
  engineId: string,
  words: TimedWord[],
  applied: number | null = 0,
): TimedWord[] => shiftWords(words, alignerClockOffset(engineId) - (applied ?? 0));

/** No word is empty, and none reaches into the next. */
export function finishWords(words: readonly TimedWord[]): TimedWord[] {
  return words
    .filter(({ word }) => word !== '')
    .map(({ start, end, word }, index, kept) => ({
      start: toMillisecond(start),
      end: toMillisecond(Math.max(start, Math.min(end, kept[index + 1]?.start ?? end))),
      word,
    }));
}

/** "pt" for "pt-BR". Null leaves it to the model to find out. */
export function baseLanguage(language: string | null | undefined): string | null {
  const [base = ''] = (language ?? '').trim().toLowerCase().split(/[-_]/);
  return /^[a-z]{2,3}$/.test(base) ? base : null;
}
