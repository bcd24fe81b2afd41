/** A letter of the scripts that put no blanks between words, for regular expressions with the flag `v`. Korean has blanks. */
export const UNSPACED_LETTER = String.raw`[[\p{scx=Han}\p{scx=Hiragana}\p{scx=Katakana}\p{scx=Thai}\p{scx=Lao}\p{scx=Khmer}\p{scx=Myanmar}]&&[\p{L}\p{M}]]`;

const UNSPACED = new RegExp(UNSPACED_LETTER, 'v');
/** Whether a text holds words that nothing parts. */
export const isUnspaced = (text: string): boolean => UNSPACED.test(text);

/** Behind these Chinese and Japanese letters and marks no blank is written. */
const ENDS_UNSPACED =
  /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\u3000-\u303f\uff00-\uff65\ufe10-\ufe1f\ufe30-\ufe4f]$/u;
export const endsUnspaced = (text: string): boolean => ENDS_UNSPACED.test(text);
