// Letters that people write in two ways count as one: é and e, ё and е, أ and ا, ß and ss.

/** Accents, and the vowel signs and stretchings of Arabic and Hebrew. In other scripts such marks are letters. */
const MARKS = '\\u0300-\\u036f\\u0591-\\u05c7\\u0610-\\u061a\\u0640\\u064b-\\u065f\\u0670\\u06d6-\\u06ed';
const MARK = new RegExp(`[${MARKS}]+`, 'g');

const TWINS: Readonly<Record<string, string>> = {
  ß: 'ss',
  œ: 'oe',
  æ: 'ae',
  ø: 'o',
  ł: 'l',
  đ: 'd',
  ı: 'i',
  ى: 'ي',
  ة: 'ه',
};
const TWIN = new RegExp(`[${Object.keys(TWINS).join('')}]`, 'g');

/** Latin, Greek, Cyrillic, Arabic, Thai and Lao, and the wide and narrow forms of East Asian keyboards. */
const ALPHABETS = [
  [0xc0, 0x24f],
  [0x370, 0x52f],
  [0x620, 0x6d3],
  [0xe00, 0xeff],
  [0x1e00, 0x1fff],
  [0xff01, 0xff9f],
] as const;

export const foldLetters = (text: string): string =>
  text
    .toLowerCase()
    .normalize('NFKD')
    .replace(MARK, '')
    .replace(TWIN, (letter) => TWINS[letter] ?? letter)
    .normalize('NFC');

/** The other letters that are written for a folded one, or for two of them. */
function readVariants(): ReadonlyMap<string, string> {
  const found = new Map<string, string>();
  for (const [first, last] of ALPHABETS) {
    for (let code = first; code <= last; code++) {
      const letter = String.fromCharCode(code);
      const folded = foldLetters(letter);
      // An expression finds other capitals by itself
      const isLeft = letter === letter.toLowerCase() || letter === 'İ';
      if (folded && folded !== letter && isLeft) found.set(folded, (found.get(folded) ?? '') + letter);
    }
  }
  // As they are written without such keys
  for (const letter of 'äöü') {
    const two = `${foldLetters(letter)}e`;
    found.set(two, (found.get(two) ?? '') + letter);
  }
  return found;
}
let variants: ReadonlyMap<string, string> | undefined;
const writtenFor = (folded: string): string | undefined => {
  variants ??= readVariants();
  return variants.get(folded);
};

function oneLetter(letter: string): string {
  const others = writtenFor(letter);
  const plain = letter.replace(/[\\^$.*+?()[\]{}|/-]/, '\\$&');
  return `${others ? `[${plain}${others}]` : plain}[${MARKS}]*`;
}

/** Some write numbers in groups: "3.870,50", "0170 555 12 34". */
const BETWEEN_DIGITS = "[ \\u00a0\\u202f.,'’/-]";
const GROUPED_NUMBER = new RegExp(`\\p{N}+(?:${BETWEEN_DIGITS}\\p{N}+)+`, 'gu');

export const joinNumbers = (text: string): string =>
  text.replace(GROUPED_NUMBER, (number) => number.replace(/[^\p{N}]/gu, ''));

export const groupedNumbersOf = (text: string): string[] => text.match(GROUPED_NUMBER) ?? [];

/** Finds a text in others as they stand, however its letters are written there. For expressions with the flags "iu". */
export function letterPattern(text: string): string {
  const parts = joinNumbers(text)
    .normalize('NFC')
    .split(/(?<=[äöü])/i);
  return parts.map((part) => foldedPattern(part) + (/[äöü]$/i.test(part) ? 'e?' : '')).join('');
}

function foldedPattern(text: string): string {
  const letters = [...foldLetters(text)];
  let pattern = '';
  for (let at = 0; at < letters.length; at++) {
    const [letter = '', next = ''] = letters.slice(at, at + 2);
    const joined = next && writtenFor(letter + next);
    if (joined) {
      pattern += `(?:[${joined}]|${oneLetter(letter)}${oneLetter(next)})`;
      at++;
    } else pattern += /\s/.test(letter) ? '[^\\S\\n]+' : oneLetter(letter);
    if (/\p{N}{2}/u.test(letter + next)) pattern += `${BETWEEN_DIGITS}?`;
  }
  return pattern;
}
