import { foldLetters, letterPattern } from './letters.ts';

export interface Occurrence {
  /** Which of the texts. */
  text: number;
  index: number;
  length: number;
}

const WORD = /[\p{L}\p{N}][\p{L}\p{M}\p{N}]*/gu;
/** Of several words, shorter ones stand everywhere. */
const TELLING_LENGTH = 4;
/** A longer text was pasted, and only its words are looked for. */
const LONGEST_WHOLE = 200;
const MOST_WORDS = 30;
const UNSPACED = /[\p{scx=Han}\p{scx=Hiragana}\p{scx=Katakana}]/u;

/** The words that tell one text from another. */
export function tellingWords(query: string): string[] {
  const words = [...new Set(foldLetters(query).match(WORD))];
  const telling = words.filter((word) => word.length >= TELLING_LENGTH || UNSPACED.test(word));
  return (telling.length > 0 ? telling : words).slice(0, MOST_WORDS);
}

function occurrences(texts: readonly string[], pattern: string): Occurrence[] {
  const seeker = new RegExp(pattern, 'giu');
  return texts.flatMap((text, at) =>
    [...text.matchAll(seeker)].map(({ index, 0: { length } }) => ({ text: at, index, length })),
  );
}

/** Where the query stands as it was typed; where it never does, its words. */
export function findText(texts: readonly string[], query: string): Occurrence[] {
  const typed = query.trim();
  if (!foldLetters(typed)) return [];
  const whole = typed.length > LONGEST_WHOLE ? [] : occurrences(texts, letterPattern(typed));
  const words = tellingWords(typed);
  if (whole.length > 0 || words.length === 0) return whole;
  return occurrences(texts, words.map(letterPattern).join('|'));
}
