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
export const splitWords = (text: string): string[] => text.split(BEFORE_WORD);

export interface Sound {
  letters: string;
  /** Vowels are what is most often heard otherwise. Of the consonants those that are taken for each other are one. */
  consonants: string;
}

/** Names are compared as they are spoken, in whatever script they were heard. */
export function soundOf(text: string): Sound {
  const letters = spokenName(latinLetters(text.replace(OTHER_LETTER, anyAscii)).replace(/[^a-z0-9]/g, ''));
  const consonants = letters
    .replace(/[aeiou]/g, '')
    .replace(/g/g, 'k')
    .replace(/d/g, 't')
    .replace(/b/g, 'p')
    .replace(/j/g, 's')
    .replace(/(.)\1+/g, '$1');
  return { letters, consonants };
}

/** One or two consonants are in every sentence. */
const TELLING_CONSONANTS = 3;

/** 1 where it is more than `most`, which the lengths tell of most pairs. */
function changed(one: string, other: string, most: number): number {
  const letters = Math.max(one.length, other.length, 1);
  return Math.abs(one.length - other.length) > most * letters ? 1 : editDistance(one, other) / letters;
}

/** How much of two sounds is different, from 0 to 1: of their letters and of their consonants alone, on average. */
export function difference(one: Sound, other: Sound, most = 1): number {
  if (Math.min(one.consonants.length, other.consonants.length) < TELLING_CONSONANTS)
    return changed(one.letters, other.letters, most);
  const least = changed(one.consonants, other.consonants, 2 * most) / 2;
  return least > most ? 1 : least + changed(one.letters, other.letters, 2 * (most - least)) / 2;
}

/** Words that stand side by side, and may be one name. */
export interface Run {
  start: number;
  words: string[];
  sound: Sound;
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
