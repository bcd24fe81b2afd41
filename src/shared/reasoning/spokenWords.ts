import { isUnspaced, UNSPACED_LETTER } from '../unspaced.ts';

/** Scripts without blanks between words are compared by character. */
const WORD = new RegExp(`${UNSPACED_LETTER}|[[\\p{L}\\p{M}]--${UNSPACED_LETTER}]+`, 'gv');
const IS_WORD_SIGN = /^\p{Script=Han}/u;
const DIGIT = /\p{N}/gu;
const MARK = /[\p{P}\p{S}]|\n+/gu;
const WEIGHT_OF_DIGIT = 3;
const WEIGHT_OF_MARK = 2;
/** The rest of a word may change with its grammar. */
const STEM_LENGTH = 5;
/** Any language has its shortest words for what says least: "of", "it". */
const EMPTY_LETTERS = 2;
const MOST_WEIGHT = 4;

export interface SpokenWord {
  stem: string;
  start: number;
  end: number;
  /** How much it says. */
  weight: number;
}

function weightOf(word: string): number {
  if (isUnspaced(word)) return IS_WORD_SIGN.test(word) ? 1 : 0.5;
  return Math.min(MOST_WEIGHT, Math.max(0, word.length - EMPTY_LETTERS));
}

/** The words of a text in their order. */
export const wordsInOrder = (text: string): SpokenWord[] =>
  [...text.matchAll(WORD)].map(({ 0: word, index }) => ({
    stem: word.toLowerCase().slice(0, STEM_LENGTH),
    start: index,
    end: index + word.length,
    weight: weightOf(word),
  }));

/** Each word by its stem and once, as a stutter or a correction says many twice. */
export const stemsOf = (text: string): Set<string> =>
  new Set(wordsInOrder(text.normalize('NFKC')).map(({ stem }) => stem));

/** How much was said for the figures of a text, and for those of its marks that nobody sets by himself: "open bracket". */
export const weightOfFigures = (text: string): number =>
  (text.match(DIGIT)?.length ?? 0) * WEIGHT_OF_DIGIT +
  Math.max(0, (text.match(MARK)?.length ?? 0) - 1) * WEIGHT_OF_MARK;
