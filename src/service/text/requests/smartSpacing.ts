/** After these East Asian scripts and signs no space is written. Korean separates its words. */
const UNSPACED =
  /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\u3000-\u303f\uff00-\uff65\ufe10-\ufe1f\ufe30-\ufe4f]$/u;

/** Ends a dictation with a space, so that the next one can follow it. */
export function applySmartSpacing(text: string): string {
  return text === '' || /\s$/.test(text) || UNSPACED.test(text) ? text : `${text} `;
}
