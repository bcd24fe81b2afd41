const LATIN_CHARS_PER_TOKEN = 3;
/** Chinese, Japanese and Korean. */
const WIDE =
  /[\u1100-\u11ff\u3000-\u30ff\u3400-\u4dbf\u4e00-\u9fff\uac00-\ud7af\uf900-\ufaff\uff00-\uffef\u{20000}-\u{3ffff}]/gu;

/** Meant to be high: too low a guess is the one that fails. */
export const estimateTokens = (text: string): number =>
  (text.match(WIDE)?.length ?? 0) + Math.ceil(text.replace(WIDE, '').length / LATIN_CHARS_PER_TOKEN);
