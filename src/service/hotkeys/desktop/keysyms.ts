import { NAMED_KEYS, namedKey } from '../../../shared/hotkeys/namedKeys.ts';

/** What X11 calls signs, from one character on. */
const CHARACTERS: ReadonlyArray<readonly [first: string, names: string]> = [
  [
    '!',
    'exclam quotedbl numbersign dollar percent ampersand apostrophe parenleft parenright asterisk plus comma minus period slash',
  ],
  [':', 'colon semicolon less equal greater question at'],
  ['[', 'bracketleft backslash bracketright asciicircum underscore grave'],
  ['{', 'braceleft bar braceright asciitilde'],
  [
    '¡',
    'exclamdown cent sterling currency yen brokenbar section diaeresis copyright ordfeminine guillemotleft notsign hyphen registered macron degree plusminus twosuperior threesuperior acute mu paragraph periodcentered cedilla onesuperior masculine guillemotright onequarter onehalf threequarters questiondown',
  ],
];
/** The letters of single languages are called after their marks: `scaron`. */
const MARKS: ReadonlyMap<string, string> = new Map([
  ['\u0300', 'grave'],
  ['\u0301', 'acute'],
  ['\u0302', 'circumflex'],
  ['\u0303', 'tilde'],
  ['\u0304', 'macron'],
  ['\u0306', 'breve'],
  ['\u0307', 'abovedot'],
  ['\u0308', 'diaeresis'],
  ['\u030a', 'ring'],
  ['\u030b', 'doubleacute'],
  ['\u030c', 'caron'],
  ['\u0327', 'cedilla'],
  ['\u0328', 'ogonek'],
]);
const OTHER_NAMES = {
  ß: 'ssharp',
  æ: 'ae',
  ð: 'eth',
  '÷': 'division',
  ø: 'oslash',
  þ: 'thorn',
  đ: 'dstroke',
  ħ: 'hstroke',
  ı: 'idotless',
  ł: 'lstroke',
  ŋ: 'eng',
  œ: 'oe',
  ŧ: 'tslash',
};
const charactersFrom = (first: string, count: number) =>
  Array.from({ length: count }, (_, index) => String.fromCharCode(first.charCodeAt(0) + index));

const KEYSYMS: ReadonlyMap<string, string> = new Map([
  ...CHARACTERS.flatMap(([first, list]) => {
    const names = list.split(' ');
    return charactersFrom(first, names.length).map((sign, index) => [sign, names[index] ?? ''] as const);
  }),
  ...charactersFrom('à', 'ž'.charCodeAt(0) - 'à'.charCodeAt(0) + 1).flatMap((letter) => {
    const [plain, mark = ''] = letter.normalize('NFD');
    const name = MARKS.get(mark);
    return name ? [[letter, `${plain}${name}`] as const] : [];
  }),
  ...Object.entries(OTHER_NAMES),
]);

/** Null for a key that has no name there by which a desktop could bind it. */
export function keysymOf(key: string): string | null {
  const character = key.toLowerCase();
  return namedKey(key)?.x11 ?? KEYSYMS.get(character) ?? (/^[a-z\d]$/.test(character) ? character : null);
}

/** The other way round: as hotkeys name the key. */
export function keyOfKeysym(name: string): string {
  const [sign = name] = [...KEYSYMS].find(([, keysym]) => keysym === name) ?? [];
  return NAMED_KEYS.find(({ x11 }) => x11 === name)?.name ?? sign.charAt(0).toUpperCase() + sign.slice(1);
}
