import { matchWords } from '../../../shared/meetings/words/retimeWords.ts';
import type { TimedWord } from '../../../shared/meetings/words/timedWords.ts';

/** Both texts have this word here, by their places in them. */
export interface SamePlace {
  word: number;
  match: number;
  /** And the one beside it, so that this is no chance. */
  isSure: boolean;
}

export function samePlaces(written: readonly TimedWord[], heard: readonly TimedWord[]): SamePlace[] {
  const pairs = matchWords(written, heard);
  return pairs.map(([word, match], index) => {
    const isSure = [pairs[index - 1], pairs[index + 1]].some(
      (beside) => beside && Math.abs(beside[0] - word) === 1 && Math.abs(beside[1] - match) === 1,
    );
    return { word, match, isSure };
  });
}

/** Whether the live text took an echo for speech. */
export const isEchoOf = (others: readonly TimedWord[], words: readonly TimedWord[]): boolean =>
  matchWords(words, others).length * 2 >= words.length;
