const LATIN_CHARS_PER_TOKEN = 3;

const CJK_RANGES = [
  [0x1100, 0x11ff],
  [0x3000, 0x30ff],
  [0x3400, 0x4dbf],
  [0x4e00, 0x9fff],
  [0xac00, 0xd7af],
  [0xf900, 0xfaff],
  [0xff00, 0xffef],
  [0x20000, 0x3ffff],
] as const;

/** Meant to be high: too low a guess is the one that fails. */
export function estimateTokens(text: string): number {
  let wide = 0;
  let others = 0;
  for (const character of text) {
    const point = character.codePointAt(0) ?? 0;
    if (point >= 0x1100 && CJK_RANGES.some(([first, last]) => point >= first && point <= last)) wide++;
    else others++;
  }
  return wide + Math.ceil(others / LATIN_CHARS_PER_TOKEN);
}
