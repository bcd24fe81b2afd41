import anyAscii from 'any-ascii';
import { editDistance } from '../../../shared/editDistance.ts';
import { latinLetters } from '../../../shared/latinLetters.ts';

/** Sounds that are taken for each other become one letter. Vowels are what is most often heard otherwise. */
const ALIKE: readonly (readonly [letters: RegExp, sound: string])[] = [
  [/ph/g, 'f'],
  [/sch|c(?=[eihyz])/g, 's'],
  [/x/g, 'ks'],
  [/[cgq]/g, 'k'],
  [/[jz]/g, 's'],
  [/d/g, 't'],
  [/b/g, 'p'],
  [/[vw]/g, 'f'],
  [/[aeiouyh]/g, ''],
  [/(.)\1+/g, '$1'],
];

/** How much the letters and the sounds of two names may differ, on average, where one may have been heard as the other. */
export const MAY_BE_HEARD_AS = 0.34;
export const WAS_HEARD_FOR_ALL = 0.7;
export const SURE_SOUND = 3;
/** A name may fall into more words than it has, or into a character for each of its syllables. */
export const MORE_WORDS = 2;
/** A sentence has more letters than two hearings of one sound differ by. */
const SHORT_SENTENCE = 8;
const OTHER_LETTER = /[^\P{L}\p{Script=Latin}\p{Script=Cyrillic}]\p{M}*/gu;
/** Written without blanks, so that each of them counts as a word. */
const CHARACTER = String.raw`[\p{Script=Han}\p{Script=Hiragana}]`;
export const CHARACTERS = new RegExp(CHARACTER, 'u');
const BEFORE_WORD = new RegExp(
  String.raw`(?<= )|(?<=${CHARACTER}[^\p{L}\p{N}]*)(?=[\p{L}\p{N}])|(?<=[\p{L}\p{N}])(?=${CHARACTER})`,
  'u',
);

/** Behind one of these, or behind the word that calls it, the assistant's name may stand. */
export const BEGINS_ANEW = /[.,!?;:…、。，！？،؟]["')\]]*\s*$/;
/** Nothing but a hyphen or the full stop of an initial stands between the parts of a name: "O. K. R.", not "Anna, Lena". */
const GOES_ON = /[\p{L}\p{M}\p{N}][-'’]*\s*$|^\p{L}\.\s*$/u;
export const SIGNS_BEHIND = /[^\p{L}\p{M}\p{N}]*$/u;

/** The words of a text, each with the signs and the blank behind it. */
export const wordsOf = (text: string): string[] => text.split(BEFORE_WORD);

/** Names are compared by their sound, in whatever script they were heard. */
export const lettersOf = (text: string): string =>
  latinLetters(text.replace(OTHER_LETTER, anyAscii)).replace(/[^a-z0-9]/g, '');

const soundOf = (letters: string): string =>
  ALIKE.reduce((sound, [pattern, letter]) => sound.replace(pattern, letter), letters);

interface Spoken {
  letters: string;
  sound: string;
}

export const spokenAs = (letters: string): Spoken => ({ letters, sound: soundOf(letters) });

export const spoken = (text: string): Spoken => spokenAs(lettersOf(text));

const changed = (one: string, other: string) =>
  editDistance(one, other) / Math.max(one.length, other.length, 1);

/** Of their letters and their sounds together: 0 for the same name, 1 for another. */
export function difference(one: Spoken, other: Spoken, most = 1): number {
  // One or two consonants are in every sentence.
  if (Math.min(one.sound.length, other.sound.length) < SURE_SOUND) return changed(one.letters, other.letters);
  // Most pairs have other sounds, which are fewer than their letters
  const sound = changed(one.sound, other.sound) / 2;
  return sound > most ? 1 : sound + changed(one.letters, other.letters) / 2;
}

export const isLike = (one: Spoken, other: Spoken, most: number): boolean =>
  difference(one, other, most) <= most;

export interface Run {
  start: number;
  count: number;
  text: string;
  letters: string;
}

/** The words one by one, and up to `most` of them together. A sign that stands alone begins none: "& Co". */
export function runsOf(words: readonly string[], most: number): Run[] {
  const letters = words.map(lettersOf);
  return words.flatMap((_, start) =>
    Array.from({ length: letters[start] ? Math.min(most, words.length - start) : 0 }, (_, more) => {
      const count = more + 1;
      const joined = (parts: readonly string[]) => parts.slice(start, start + count).join('');
      return { start, count, text: joined(words), letters: joined(letters) };
    }),
  );
}

/** Which of these is most like a name, and how much it differs. */
export const nearestTo = (name: Spoken, runs: readonly Run[]): (Run & { difference: number }) | undefined =>
  runs
    .map((run) => ({ ...run, difference: difference(spokenAs(run.letters), name) }))
    .sort((one, other) => one.difference - other.difference)[0];

/** Whether two hearings of one sound have about as much text. */
export const isAsLong = (text: string, other: string): boolean =>
  Math.abs(lettersOf(text).length - lettersOf(other).length) < SHORT_SENTENCE;

export const termsOf = (prompt: string): string[] => prompt.split(/,\s*|(?<=。)\s*/).filter(Boolean);

export const wordCount = (text: string): number => wordsOf(text).length;

export interface HeardText {
  text: string;
  /** From 0 to 1, how sure the model was of each of its words. Empty where that is not known. */
  sureness: readonly number[];
  /** With the names that were spelled without another hearing. */
  spelled?: string;
}

export const areParts = (words: readonly string[], { start, count }: Run): boolean =>
  words.slice(start, start + count - 1).every((word) => GOES_ON.test(word));
