import anyAscii from 'any-ascii';
import { editDistance } from '../../../shared/editDistance.ts';
import { latinLetters } from '../../../shared/latinLetters.ts';
import { spokenName } from '../../../shared/speech/soundsSame.ts';

/** A name and what was heard for it have no more. */
const MOST_WORDS = 6;
const OTHER_LETTER = /[^\P{L}\p{Script=Latin}\p{Script=Cyrillic}]\p{M}*/gu;
/** Written without blanks, so that each of them counts as a word. */
const CHARACTER = String.raw`[\p{Script=Han}\p{Script=Hiragana}]`;
const BEFORE_WORD = new RegExp(
  String.raw`(?<= )|(?<=${CHARACTER}[^\p{L}\p{N}]*)(?=[\p{L}\p{N}])|(?<=[\p{L}\p{N}])(?=${CHARACTER})`,
  'u',
);
/** Nothing but a hyphen or the full stop of an initial stands between the parts of a name: "O. K. R.", not "Anna, Lena". */
const GOES_ON = /[\p{L}\p{M}\p{N}][-'’]*\s*$|^\p{L}\.\s*$/u;
export const SIGNS_BEHIND = /[^\p{L}\p{M}\p{N}]*$/u;

export const withoutSigns = (word: string): string =>
  word.replace(/^[^\p{L}\p{N}]+/u, '').replace(SIGNS_BEHIND, '');

/** The words of a text, each with the signs and the blank behind it. */
export const wordsOf = (text: string): string[] => text.split(BEFORE_WORD);

/** Names are compared as they are spoken, in whatever script they were heard. */
export const soundOf = (text: string): string =>
  spokenName(latinLetters(text.replace(OTHER_LETTER, anyAscii)).replace(/[^a-z0-9]/g, ''));

/** Consonants that are taken for each other. Vowels are what is most often heard otherwise. */
const consonantsOf = (sound: string): string =>
  sound
    .replace(/[aeiou]/g, '')
    .replace(/g/g, 'k')
    .replace(/d/g, 't')
    .replace(/b/g, 'p')
    .replace(/j/g, 's')
    .replace(/(.)\1+/g, '$1');

/** One or two consonants are in every sentence. */
const TELLING_CONSONANTS = 3;

const changed = (one: string, other: string): number =>
  editDistance(one, other) / Math.max(one.length, other.length, 1);

/** How much of two sounds is different, from 0 to 1: of their letters and of their consonants alone, on average. */
export function difference(sound: string, other: string, most = 1): number {
  const [consonants, others] = [consonantsOf(sound), consonantsOf(other)];
  if (Math.min(consonants.length, others.length) < TELLING_CONSONANTS) return changed(sound, other);
  // Most pairs differ in these, which are fewer
  const least = changed(consonants, others) / 2;
  return least > most ? 1 : least + changed(sound, other) / 2;
}

/** Words that stand side by side, and may be one name. */
export interface Run {
  start: number;
  words: string[];
  sound: string;
}

/** The words one by one, and those together that may be one name. A sign that stands alone begins none: "& Co". */
export function runsOf(words: readonly string[]): Run[] {
  return words.flatMap((word, start) => {
    const end = words.findIndex((word, at) => at >= start && !GOES_ON.test(word)) + 1 || words.length;
    const most = withoutSigns(word) ? Math.min(end - start, MOST_WORDS) : 0;
    return Array.from({ length: most }, (_, more) => {
      const run = words.slice(start, start + more + 1);
      return { start, words: run, sound: soundOf(run.join('')) };
    });
  });
}
