/** Where they are written with one letter that has no accent to take off. */
const LATIN: Readonly<Record<string, string>> = Object.fromEntries(
  'ßss øo łl đd æae œoe ıi аa бb вv гg дd еe жj зz иi йi кk лl мm нn оo пp рr сs тt уu фf хh цz чs шs щs ыi эe юu яa ь ъ'
    .split(' ')
    .map((pair) => [pair.charAt(0), pair.slice(1)]),
);

/** A text in small Latin letters without accents, as far as its script has letters. */
export const latinLetters = (text: string): string =>
  [...text.toLowerCase().normalize('NFD').replace(/\p{M}/gu, '')]
    .map((letter) => LATIN[letter] ?? letter)
    .join('');
