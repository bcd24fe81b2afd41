import { planChunks, type Samples } from '../../speech/planChunks.ts';
import { FRAME_SECONDS, isAudible, levelsBetween, SILENT_DBFS } from './loudness.ts';
import {
  endsSentence,
  finishWords,
  isTimedWord,
  SAMPLE_RATE,
  shiftWords,
  type TimedWord,
  toMillisecond,
} from './timedWords.ts';
import { standTogether } from './unspacedWords.ts';

/** How far beside its sound a recogniser may place a word. */
const SOUND_REACH_SECONDS = 0.6;
/** How late a word may be told that goes on with a sentence. */
const SENTENCE_REACH_SECONDS = 1.5;
/** The last one may stand anywhere in the pause behind it, and is no invention. */
const SENTENCE_END_REACH_SECONDS = 30;
/** With less sound after the last word, a recogniser has heard all of a piece. */
const LEAST_UNHEARD_SECONDS = 2;
/** What is hardly louder than the moments between the words is the same noise. */
const LEAST_RISE_DB = 6;
/** Of music it may invent a word at each try. */
const MOST_RESTS = 3;
const FRAME_SAMPLES = SAMPLE_RATE / 10;
const MARGIN_FRAMES = 3;

/** A speech model. */
export interface Ear {
  /** What its times lack of the lag that the aligner expects. */
  missingLagSeconds: number;
  /** It may take a piece for ended where another voice goes on after a pause. */
  endsEarly?: boolean;
  /** At most 30 seconds. */
  hear(samples: Int16Array): Promise<TimedWord[]>;
}

/** What was heard of one piece of a track, from sample to sample, in seconds from the first of them. */
export interface HeardPiece {
  start: number;
  end: number;
  words: TimedWord[];
}

export const isHeardPiece = (value: unknown): value is HeardPiece => {
  const { start, end, words } = Object(value);
  return (
    Number.isSafeInteger(start) &&
    Number.isSafeInteger(end) &&
    Array.isArray(words) &&
    words.every(isTimedWord)
  );
};

interface Hearing {
  /** The pieces that an earlier try had heard before it broke off. */
  known?: readonly HeardPiece[];
  /** Told after each piece, with the part of the track that lies behind it, from 0 to 1. */
  onHeard?(part: number, piece: HeardPiece): void;
}

export interface Track {
  samples: Samples;
  levels: readonly number[];
}

/** Each track of a meeting is silent while the other speaks. That silence costs no time, and gets no invented words. */
export async function hearTrack(
  { samples, levels }: Track,
  ear: Ear,
  { known = [], onHeard }: Hearing = {},
): Promise<TimedWord[]> {
  const hasSound = (from: number, to: number) =>
    levelsBetween(levels, from, to).some((level) => level > SILENT_DBFS);
  const chunks = [...planChunks(samples)].flatMap((chunk) => aroundSound(chunk, levels));
  const words: TimedWord[] = [];
  let rests = 0;
  for (let next = chunks.shift(); next; next = chunks.shift()) {
    const [start, end] = next;
    const before = known.find((piece) => piece.start === start && piece.end === end);
    const piece = before ?? { start, end, words: await ear.hear(samples.subarray(start, end)) };
    words.push(...shiftWords(piece.words, start / SAMPLE_RATE));
    if (!before) onHeard?.(end / samples.length, piece);
    const rest = ear.endsEarly && rests < MOST_RESTS ? unheardRest(piece, levels) : [];
    rests = rest.length > 0 ? rests + 1 : 0;
    chunks.unshift(...rest);
  }
  const spoken: TimedWord[] = [];
  for (const [index, word] of words.entries()) {
    const before = words[index - 1];
    const delay = longestDelay(word, before === spoken.at(-1) ? before : undefined);
    if (hasSound(word.start - delay, word.end + SOUND_REACH_SECONDS)) spoken.push(word);
  }
  return finishWords(withLag(spoken, ear.missingLagSeconds, levels));
}

/** A chunk without the silence at its two ends, or nothing. */
function aroundSound([start, end]: [number, number], levels: readonly number[]): Array<[number, number]> {
  const from = Math.floor(start / FRAME_SAMPLES);
  const sound = levels.slice(from, Math.ceil(end / FRAME_SAMPLES)).map((level) => level > SILENT_DBFS);
  if (!sound.includes(true)) return [];
  const first = (from + sound.indexOf(true) - MARGIN_FRAMES) * FRAME_SAMPLES;
  const last = (from + sound.lastIndexOf(true) + 1 + MARGIN_FRAMES) * FRAME_SAMPLES;
  return [[Math.max(start, first), Math.min(end, last)]];
}

function unheardRest({ start, end, words }: HeardPiece, levels: readonly number[]): Array<[number, number]> {
  const last = words.at(-1);
  if (!last) return [];
  const from = start + Math.ceil((last.end + SOUND_REACH_SECONDS) * SAMPLE_RATE);
  const levelsFrom = (sample: number) => levelsBetween(levels, sample / SAMPLE_RATE, end / SAMPLE_RATE);
  const byLevel = levelsFrom(start).sort((one, other) => one - other);
  const noise = byLevel[Math.floor(byLevel.length / 10)] ?? SILENT_DBFS;
  const rest = levelsFrom(from).filter((level) => isAudible(level) && level > noise + LEAST_RISE_DB);
  return rest.length * FRAME_SECONDS < LEAST_UNHEARD_SECONDS ? [] : aroundSound([from, end], levels);
}

function longestDelay(word: TimedWord, before: TimedWord | undefined): number {
  if (!before || endsSentence(before)) return SOUND_REACH_SECONDS;
  // Such a text often has no marks that would tell where its sentences end
  return endsSentence(word) || standTogether(before.word, word.word)
    ? SENTENCE_END_REACH_SECONDS
    : SENTENCE_REACH_SECONDS;
}

/** Each word is put onto its sound, as the aligner drops what lies over silence as an invention. */
function withLag(words: readonly TimedWord[], lag: number, levels: readonly number[]): TimedWord[] {
  const onSound = (start: number, delay: number): number => {
    // As the aligner will read them: a time on the edge of two frames must not change from one to the other.
    const times = [start + lag, start].map(toMillisecond);
    const found = times.find((time) => levelsBetween(levels, time, time).some(isAudible));
    if (found !== undefined) return found;
    // The last word before a pause is often told only when its sound is over.
    const frame = Math.floor(start / FRAME_SECONDS);
    const first = Math.max(0, frame - Math.round(delay / FRAME_SECONDS));
    const last = levels.slice(first, frame).findLastIndex(isAudible);
    return last < 0 ? start : (first + last + 0.5) * FRAME_SECONDS;
  };
  let next = Number.POSITIVE_INFINITY;
  const backwards = words.toReversed().map((word, index) => {
    next = Math.min(next, onSound(word.start, longestDelay(word, words.at(-2 - index))));
    const isLate = next < word.start;
    return { start: next, end: isLate ? next + word.end - word.start : word.end + lag, word: word.word };
  });
  return backwards.reverse();
}
