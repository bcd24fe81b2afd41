const WORD = /[\p{L}\p{N}_][\p{L}\p{M}\p{N}_]*/gu;
const LETTER_OR_DIGIT = /[\p{L}\p{N}]/u;

/** These scripts put no blanks between words. */
const UNSPACED =
  /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Thai}\p{Script=Lao}\p{Script=Khmer}\p{Script=Myanmar}]/u;
export const isUnspaced = (word: string): boolean => UNSPACED.test(word);

/** What a user typed can hold anything; none of it but the words reaches the index. */
export function searchWords(input: unknown): string[] {
  const text = typeof input === 'string' ? input.normalize('NFC') : '';
  return (text.match(WORD) ?? []).filter((word) => LETTER_OR_DIGIT.test(word));
}

/** In the language of the full-text index: a note passes when each word begins one of its own. Empty without words. */
export const matchWords = (words: readonly string[]): string => words.map((word) => `"${word}"*`).join(' ');

export const buildNoteSearchQuery = (input: unknown): string => matchWords(searchWords(input));
