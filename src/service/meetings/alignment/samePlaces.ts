import { TimeIndex } from '../../../shared/meetings/timeIndex.ts';
import { matchWords } from '../../../shared/meetings/words/retimeWords.ts';
import type { TimedWord } from '../../../shared/meetings/words/timedWords.ts';

const ECHO_REACH_SECONDS = 5;

/** Both texts have this word here, by their places in them. */
export interface SamePlace {
  word: number;
  match: number;
  /** And the one beside it, so that this is no chance. */
  isSure: boolean;
}

export function samePlaces(
  written: readonly TimedWord[],
  heard: readonly TimedWord[],
  reach?: number,
): SamePlace[] {
  const pairs = matchWords(written, heard, reach);
  return pairs.map(([word, match], index) => {
    const isSure = [pairs[index - 1], pairs[index + 1]].some(
      (beside) => beside && Math.abs(beside[0] - word) === 1 && Math.abs(beside[1] - match) === 1,
    );
    return { word, match, isSure };
  });
}

/** Tells where the live text took an echo of these for speech. */
export function echoOf(others: readonly TimedWord[]): (words: readonly TimedWord[]) => boolean {
  const all = new TimeIndex(others);
  return (words) => {
    const [start = 0, end = 0] = [words[0]?.start, words.at(-1)?.end];
    const around = all.touching(start - ECHO_REACH_SECONDS, end + ECHO_REACH_SECONDS);
    return matchWords(words, around).length * 2 >= words.length;
  };
}
