/** Scripts without blanks between words are compared by character. */
const UNSPACED = '\\p{Script=Han}\\p{Script=Hiragana}\\p{Script=Katakana}\\p{Script=Thai}';
const WORD = new RegExp(`[${UNSPACED}]|[[\\p{L}\\p{M}]--[${UNSPACED}]]+`, 'gv');
const IS_UNSPACED = new RegExp(`^[${UNSPACED}]`, 'v');
const DIGIT = /\p{N}/gu;
const MARK = /[\p{P}\p{S}\n]/gu;
/** "1230" was "one thousand two hundred and thirty". */
const WORDS_PER_DIGIT = 1.5;
/** A mark that nobody would set by himself was "new line" or "open bracket". */
const WORDS_PER_MARK = 2;
/** The rest of a word may change with its grammar. */
const STEM_LENGTH = 5;

export interface SpokenWord {
  stem: string;
  start: number;
  end: number;
  /** Two characters make a word of Chinese, and "doesn't" is one. */
  weight: number;
}

/** The words of a text in their order. */
export const wordsInOrder = (text: string): SpokenWord[] =>
  [...text.matchAll(WORD)].map(({ 0: word, index }) => ({
    stem: word.toLowerCase().slice(0, STEM_LENGTH),
    start: index,
    end: index + word.length,
    weight: IS_UNSPACED.test(word) ? 0.5 : /['’]/.test(text.charAt(index - 1)) ? 0 : 1,
  }));

/** Each once, as a stutter or a correction says many twice. */
export const wordsOf = (text: string): Set<string> =>
  new Set(wordsInOrder(text.normalize('NFKC')).map(({ stem }) => stem));

export const countMarks = (text: string): number => text.match(MARK)?.length ?? 0;

/** How many spoken words the figures of a text may stand for, and those of its marks that are not usual ones. */
export const wordsBehindFigures = (text: string, usualMarks: number): number =>
  (text.match(DIGIT)?.length ?? 0) * WORDS_PER_DIGIT +
  Math.max(0, countMarks(text) - usualMarks) * WORDS_PER_MARK;
