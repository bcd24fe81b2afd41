const SYLLABLES = [
  'ba',
  'do',
  'fi',
  'ku',
  'la',
  'me',
  'no',
  'pi',
  'ra',
  'se',
  'ti',
  'vo',
  'zu',
  'an',
  'el',
  'or',
];
const WORDS = Array.from({ length: SYLLABLES.length ** 3 }, (_, number) =>
  [number >> 8, number >> 4, number].map((part) => SYLLABLES[part & 15]).join(''),
);
/** In nearly every long text. */
export const COMMON_WORD = WORDS[1] as string;
/** In about one of a hundred long texts. */
export const RARE_WORD = WORDS[4000] as string;

/** The same row of numbers from 0 to 1 every time. */
export function numbers(seed: number): () => number {
  let state = seed;
  return () => {
    state = (state * 1_103_515_245 + 12_345) % 2 ** 31;
    return state / 2 ** 31;
  };
}

/** Text of at most this length. A few words are common and most are rare, as in speech. */
export function madeText(random: () => number, length: number): string {
  let words = '';
  while (words.length < length) words += `${WORDS[Math.floor(WORDS.length ** random())]} `;
  return words.slice(0, length).trim();
}
