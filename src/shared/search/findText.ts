import { isUnspaced } from '../unspaced.ts';
import { foldLetters, letterPattern } from './letters.ts';

export interface Occurrence {
  /** Which of the texts. */
  text: number;
  index: number;
  length: number;
}

const WORD = /[\p{L}\p{N}][\p{L}\p{M}\p{N}]*/gu;
/** Of several words, shorter ones often stand everywhere. */
const TELLING_LENGTH = 4;
/** So often any word may stand in a text. */
const FEW = 3;
/** A longer text was pasted, and only its words are looked for. */
const LONGEST_WHOLE = 200;
const MOST_WORDS = 30;

const isTelling = (word: string) => word.length >= TELLING_LENGTH || isUnspaced(word);

const foldedWords = (query: string): string[] => [...new Set(foldLetters(query).match(WORD))];

/** The words that tell one text from another. */
export function tellingWords(query: string): string[] {
  const words = foldedWords(query);
  const telling = words.filter(isTelling);
  return (telling.length > 0 ? telling : words).slice(0, MOST_WORDS);
}

function occurrences(texts: readonly string[], pattern: string): Occurrence[] {
  const seeker = new RegExp(pattern, 'giu');
  return texts.flatMap((text, at) =>
    [...text.matchAll(seeker)].map(({ index, 0: { length } }) => ({ text: at, index, length })),
  );
}

/** Short words stand inside of many others. */
function wordPattern(words: readonly string[]): string {
  const end = words.some(isTelling) ? '(?![\\p{L}\\p{M}\\p{N}])' : '';
  return words
    .toSorted((one, other) => other.length - one.length)
    .map((word) =>
      isTelling(word) ? letterPattern(word) : `(?<![\\p{L}\\p{M}\\p{N}])${letterPattern(word)}${end}`,
    )
    .join('|');
}

/** "Mei" and "oak" may tell the most, but not "the", which gives itself away by standing everywhere. */
function withoutCommon(texts: readonly string[], found: Occurrence[]): Occurrence[] {
  const wordAt = ({ text, index, length }: Occurrence) =>
    texts[text]?.slice(index, index + length).toLowerCase() ?? '';
  const counts = new Map<string, number>();
  let telling = 0;
  for (const word of found.map(wordAt)) {
    counts.set(word, (counts.get(word) ?? 0) + 1);
    if (isTelling(word)) telling++;
  }
  if (telling === 0) return found;
  const isCommon = (word: string) => !isTelling(word) && (counts.get(word) ?? 0) > Math.max(FEW, telling);
  return found.filter((one) => !isCommon(wordAt(one)));
}

/** Where the query stands as it was typed; where it never does, its words. */
export function findText(texts: readonly string[], query: string): Occurrence[] {
  const typed = query.trim();
  if (!foldLetters(typed)) return [];
  const whole = typed.length > LONGEST_WHOLE ? [] : occurrences(texts, letterPattern(typed));
  const words = foldedWords(typed).slice(0, MOST_WORDS);
  if (whole.length > 0 || words.length === 0) return whole;
  return withoutCommon(texts, occurrences(texts, wordPattern(words)));
}
