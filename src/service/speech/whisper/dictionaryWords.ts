// A whisper model that reads the whole dictionary before it listens writes short sentences twice, or others. So it hears the
// sound without it first, and once more with those words alone that it may have misspelled.

import { editDistance } from '../../../shared/editDistance.ts';
import { sumOf } from '../../../shared/sumOf.ts';

/** Sounds that are taken for each other become one letter. Vowels are what is most often heard otherwise. */
const ALIKE: readonly (readonly [letters: RegExp, sound: string])[] = [
  [/ph/g, 'f'],
  [/sch|c(?=[eihyz])/g, 's'],
  [/x/g, 'ks'],
  [/[cgq]/g, 'k'],
  [/[jz]/g, 's'],
  [/d/g, 't'],
  [/b/g, 'p'],
  [/v/g, 'f'],
  [/[aeiouyhw]/g, ''],
  [/(.)\1+/g, '$1'],
];
/** Where they are written with one letter that has no accent to take off. */
const LATIN: Readonly<Record<string, string>> = Object.fromEntries(
  'ßss øo łl đd æae œoe ıi аa бb вv гg дd еe жj зz иi йi кk лl мm нn оo пp рr сs тt уu фf хh цz чs шs щs ыi эe юu яa'
    .split(' ')
    .map((pair) => [pair.charAt(0), pair.slice(1)]),
);
/** How much the letters and the sounds of two names may differ, on average, where one may have been heard as the other. */
const MAY_BE_HEARD_AS = 0.34;
/** The same once the model has heard the name itself. */
const WAS_HEARD_AS = 0.6;
const SURE_SOUND = 3;
/** A name may fall into more words than it has. */
const MORE_WORDS = 2;
const MOST_WORDS = 6;

/** Without an alphabet nothing can be compared. */
const OTHER_SCRIPT = /[^\P{L}\p{Script=Latin}\p{Script=Cyrillic}]/u;
const SIGNS_BEHIND = /[^\p{L}\p{N}]*$/u;

const lettersOf = (text: string): string =>
  [...text.toLowerCase().normalize('NFD')]
    .map((letter) => LATIN[letter] ?? letter)
    .join('')
    .replace(/[^a-z0-9]/g, '');

const soundOf = (letters: string): string =>
  ALIKE.reduce((sound, [pattern, letter]) => sound.replace(pattern, letter), letters);

interface Spoken {
  letters: string;
  sound: string;
}

function spoken(text: string): Spoken {
  const letters = lettersOf(text);
  return { letters, sound: soundOf(letters) };
}

/** Of their letters and their sounds together: 0 for the same name, 1 for another. */
function difference(one: Spoken, other: Spoken, most = 1): number {
  const longer = (key: keyof Spoken) => Math.max(one[key].length, other[key].length, 1);
  // One or two consonants are in every sentence.
  const keys: (keyof Spoken)[] =
    Math.min(one.sound.length, other.sound.length) < SURE_SOUND ? ['letters'] : ['letters', 'sound'];
  const average = (share: (key: keyof Spoken) => number) => sumOf(keys, share) / keys.length;
  // Most pairs differ in length alone, which is found out much sooner.
  const least = average((key) => Math.abs(one[key].length - other[key].length) / longer(key));
  return least > most ? 1 : average((key) => editDistance(one[key], other[key]) / longer(key));
}

interface Run {
  start: number;
  count: number;
  text: string;
}

/** The words one by one, and up to `most` of them together. */
const runsOf = (words: readonly string[], most: number): Run[] =>
  words.flatMap((_, start) =>
    Array.from({ length: Math.min(most, words.length - start) }, (_, more) => {
      const count = more + 1;
      return { start, count, text: words.slice(start, start + count).join(' ') };
    }),
  );

const termsOf = (prompt: string): string[] => prompt.split(/,\s*|(?<=。)\s*/).filter(Boolean);
const wordCount = (text: string): number => text.split(' ').length;

/** Whether a language is written with letters that can be compared. "auto" may be any. */
export const hasAlphabet = (language = 'auto'): boolean =>
  language === 'auto' || /^(Latn|Cyrl)$/.test(new Intl.Locale(language).maximize().script ?? '');

/** What of the dictionary the model should read before it hears the sound of this text again. Empty for nothing. */
export function wordsToHearAgain(text: string, dictionary: string): string {
  if (OTHER_SCRIPT.test(text)) return dictionary;
  const words = text.split(' ');
  const isSpelled = (term: string) =>
    text.includes(term) || (!/\p{Lu}/u.test(term) && text.toLowerCase().includes(term));
  const runs = runsOf(words, MOST_WORDS).map(({ count, text }) => ({ count, ...spoken(text) }));
  const mayBeSaid = (term: string) => {
    const [name, most] = [spoken(term), wordCount(term) + MORE_WORDS];
    return runs.some((run) => run.count <= most && difference(run, name, MAY_BE_HEARD_AS) <= MAY_BE_HEARD_AS);
  };
  return termsOf(dictionary)
    .filter((term) => lettersOf(term) && !isSpelled(term) && mayBeSaid(term))
    .join(', ');
}

/** The text as it was heard first, with the words of the dictionary as the second hearing spells them. Nothing is added. */
export function takeSpelling(text: string, secondText: string, dictionary: string): string {
  if (OTHER_SCRIPT.test(text)) return secondText;
  const [words, second] = [text.split(' '), secondText.split(' ')];
  for (const { from, to, otherFrom, otherTo } of changedStretches(words, second).reverse()) {
    const heard = words.slice(from, to);
    for (const term of termsOf(dictionary)) respell(heard, second.slice(otherFrom, otherTo), term);
    words.splice(from, to - from, ...heard);
  }
  return words.join(' ');
}

function respell(heard: string[], spelled: readonly string[], term: string): void {
  const letters = lettersOf(term);
  const said = runsOf(spelled, wordCount(term)).find(({ text }) => lettersOf(text).startsWith(letters));
  if (!said) return;
  const whole = { start: 0, count: heard.length, text: heard.join(' ') };
  const runs = said.count === spelled.length ? [whole] : runsOf(heard, said.count + MORE_WORDS);
  const [nearest] = runs
    .map((run) => ({ ...run, difference: difference(spoken(run.text), spoken(term)) }))
    .sort((one, other) => one.difference - other.difference);
  if (!nearest || nearest.difference > WAS_HEARD_AS) return;
  const signs = SIGNS_BEHIND.exec(nearest.text)?.[0] ?? '';
  heard.splice(nearest.start, nearest.count, said.text.replace(SIGNS_BEHIND, '') + signs);
}

interface Stretch {
  from: number;
  to: number;
  otherFrom: number;
  otherTo: number;
}

/** Where two texts differ, between the words that they share in one order. */
function changedStretches(words: readonly string[], others: readonly string[]): Stretch[] {
  const isSame = (row: number, column: number) =>
    words[row]?.replace(SIGNS_BEHIND, '') === others[column]?.replace(SIGNS_BEHIND, '');
  /** How many words are shared from these two on. */
  const shared = Array.from({ length: words.length + 1 }, () => new Uint16Array(others.length + 1));
  const sharedFrom = (row: number, column: number) => shared[row]?.[column] ?? 0;
  for (let row = words.length - 1; row >= 0; row--) {
    for (let column = others.length - 1; column >= 0; column--) {
      const most = isSame(row, column)
        ? sharedFrom(row + 1, column + 1) + 1
        : Math.max(sharedFrom(row + 1, column), sharedFrom(row, column + 1));
      shared[row]?.fill(most, column, column + 1);
    }
  }
  const stretches: Stretch[] = [];
  let [from, otherFrom, row, column] = [0, 0, 0, 0];
  while (row < words.length || column < others.length) {
    if (row < words.length && column < others.length && isSame(row, column)) {
      if (row > from || column > otherFrom) stretches.push({ from, to: row, otherFrom, otherTo: column });
      [from, otherFrom] = [++row, ++column];
    } else if (sharedFrom(row + 1, column) >= sharedFrom(row, column + 1) && row < words.length) row++;
    else column++;
  }
  if (row > from || column > otherFrom) stretches.push({ from, to: row, otherFrom, otherTo: column });
  return stretches;
}
