// A model that reads the whole dictionary before it listens writes short sentences twice, or others. So it hears the sound
// without it first, and once more with those names alone that may have been said where it wasn't sure of its words.

import { changedStretches } from '../../../shared/changedStretches.ts';
import { editDistance } from '../../../shared/editDistance.ts';
import { isPlainOrder } from '../../../shared/reasoning/orderWords.ts';
import { SURE_OF_WORD } from '../../../shared/speech/howHeard.ts';
import { sumOf } from '../../../shared/sumOf.ts';
import {
  difference,
  type Run,
  runsOf,
  SIGNS_BEHIND,
  soundOf,
  splitWords,
  withoutSigns,
} from './heardWords.ts';

/** How much of a name may sound otherwise where it is the same all the same: "Kettering and Suns". */
const SAME_NAME = 0.1;
/** … where it may have been heard as something else, and a second hearing tells. */
const MAY_BE_NAME = 0.34;
/** … where ordinary words were heard, which are mostly what was said: "key clock". */
const WORDS_MAY_BE_NAME = 0.25;
/** … where the assistant may be called, and it begins alike: "Or they". */
const MAY_BE_CALLED = 0.7;
/** Behind one of these, or behind the word that calls it, the assistant's name may stand. */
const BEGINS_ANEW = /[.,!?;:…、。，！？،؟]["')\]]*\s*$/;
/** Not so "e.g." and "i. e." */
const OPENS_SENTENCE = /(?:^|(?<!\.\s?\p{L})[.!?…]["')\]]*\s|\n)\s*["'([]*$/u;

export interface Hearing {
  text: string;
  /** How sure the model was of a word, from 0 to 1. */
  sureness: ReadonlyMap<string, number>;
  /** … and of all that it heard, as a logarithm. */
  surenessOfAll: number;
}

export interface Taught {
  names: readonly string[];
  /** The same for the assistant, which is told something behind it. */
  assistantName?: string | undefined;
  /** What the model knows by itself. */
  known: ReadonlySet<string>;
  /** Nouns have their capitals then, however they were taught. */
  isGerman?: boolean;
}

const leastSure = ({ sureness }: Hearing, words: readonly string[]): number =>
  Math.min(1, ...words.map((word) => sureness.get(withoutSigns(word)) ?? 0));

/** What the model writes in small letters though it knows somebody of that name, too: "baker". */
const isOrdinary = (word: string, known: ReadonlySet<string>): boolean =>
  known.has(word.toLowerCase()) ||
  (/^\p{Ll}/u.test(word) && known.has(word.charAt(0).toUpperCase() + word.slice(1)));

interface NameRun extends Run {
  name: string;
  /** How much it sounds otherwise than the name. */
  other: number;
}

/** Those that sound like one of these names. */
function runsLike(runs: readonly Run[], names: readonly string[], most: number): NameRun[] {
  const wanted = names.map((name) => ({ name, sound: soundOf(name), count: splitWords(name).length }));
  return runs.flatMap((run) =>
    wanted.flatMap(({ name, sound, count }) => {
      // It may fall into more words than it has, or into a character for each of its syllables
      const other = run.words.length <= count + 2 ? difference(run.sound, sound, most) : 1;
      return other <= most ? [{ ...run, name, other }] : [];
    }),
  );
}

/** In small letters only within a sentence: not "has Tachycardia". */
function writtenAt(start: number, words: readonly string[], name: string): string {
  const isSmall = name === name.toLowerCase() && OPENS_SENTENCE.test(words.slice(0, start).join(''));
  return isSmall ? name.charAt(0).toUpperCase() + name.slice(1) : name;
}

/**
 * The text with the taught spelling where a name was heard that sounds the same, however sure the model was of its own:
 * "Branigan", "Key Cloak". Ordinary words are what they are, unless each has a capital.
 */
export function spellNames(text: string, { names, known, isGerman = false }: Taught): string {
  const words = splitWords(text);
  const isName = ({ words }: Run) =>
    words.some((word) => !isOrdinary(withoutSigns(word), known)) ||
    (words.length > 1 && words.every((word) => /^\p{Lu}/u.test(word)));
  const found = runsLike(runsOf(words), names, SAME_NAME)
    .map((run) => ({ ...run, others: editDistance(run.sound.letters, soundOf(run.name).letters) }))
    // Another last letter makes another word of it: "the Hofmanns"
    .filter(
      (run) =>
        isName(run) &&
        run.sound.letters.at(-1) === soundOf(run.name).letters.at(-1) &&
        run.others <= SAME_NAME * run.sound.letters.length,
    )
    // "Project Falcon" before "Falcon"
    .sort(
      (one, other) =>
        other.sound.letters.length - 2 * other.others - (one.sound.letters.length - 2 * one.others),
    );
  const isTaken = words.map(() => false);
  for (const { start, words: heard, name } of found) {
    const end = start + heard.length;
    if (isTaken.slice(start, end).includes(true)) continue;
    isTaken.fill(true, start, end);
    const text = heard.join('');
    const [before = ''] = /^[^\p{L}\p{N}]*/u.exec(text) ?? [];
    const isSpelled = text.toLowerCase().startsWith(name.toLowerCase(), before.length);
    const said = text.slice(
      before.length,
      isSpelled ? before.length + name.length : text.search(SIGNS_BEHIND),
    );
    // "API"
    if (isSpelled && name === name.toLowerCase() && (isGerman || said === said.toUpperCase())) continue;
    words.fill('', start, end);
    words[start] = before + writtenAt(start, words, name) + text.slice(before.length + said.length);
  }
  return words.join('');
}

/** Which names the model should read before it hears the sound again. */
export function namesToHearAgain(heard: Hearing, { names, assistantName = '', known }: Taught): string[] {
  const areOrdinary = (words: readonly string[]) =>
    words.every((word) => isOrdinary(withoutSigns(word), known));
  const missing = names.filter(
    (name) => !areOrdinary(name.toLowerCase().split(' ')) && !heard.text.includes(name),
  );
  const words = splitWords(heard.text);
  const begins = (at: number) => at <= 0 || BEGINS_ANEW.test(words[at - 1] ?? '');
  const doubted = runsOf(words).filter((run) => leastSure(heard, run.words) < SURE_OF_WORD);
  const found = runsLike(doubted, missing, MAY_BE_NAME).filter(
    ({ words, other }) => other <= WORDS_MAY_BE_NAME || !areOrdinary(words),
  );
  // Where it was named, too, "add" may have been heard as "at"
  const isCalled = runsLike(doubted, [assistantName], MAY_BE_CALLED).some(
    ({ start, sound, other }) =>
      other <= MAY_BE_NAME ||
      ((begins(start) || begins(start - 1)) && sound.letters[0] === soundOf(assistantName).letters[0]),
  );
  return [
    ...missing.filter((name) => found.some((run) => run.name === name)),
    ...(assistantName && isCalled ? [assistantName] : []),
  ];
}

/**
 * Who calls the assistant pauses behind its name, or gives an order at once. Where he does neither, words that the model was
 * sure of before it had read the name are no name: "Or when does the shop open?"
 */
function mayBeCalled(
  first: Hearing,
  others: readonly string[],
  assistantName: string,
  changed: ReturnType<typeof changedStretches>,
): boolean {
  const at = others.findIndex((word) => word.includes(assistantName));
  const heard = changed.find(({ otherFrom, otherTo }) => otherFrom <= at && at < otherTo);
  const words = splitWords(first.text).slice(heard?.from, heard?.to);
  return (
    heard === undefined ||
    BEGINS_ANEW.test(others[at] ?? '') ||
    isPlainOrder(others.slice(at + 1).join('')) ||
    sumOf(words, (word) => leastSure(first, [word])) < SURE_OF_WORD * words.length
  );
}

/**
 * The first hearing with what the second one has otherwise, where the model is surer of that. It makes names that it has read
 * of other words, too, but then the rest of the sentence doesn't fit.
 */
export function takeNames(
  first: Hearing,
  second: Hearing,
  { names, assistantName = '' }: Pick<Taught, 'names' | 'assistantName'>,
): string {
  if (second.surenessOfAll <= first.surenessOfAll) return first.text;
  const [words, others] = [splitWords(first.text), splitWords(second.text)];
  const isSame = (word: string, other: string) => withoutSigns(word) === withoutSigns(other);
  const changed = changedStretches(words, others, isSame);
  const isCalled = assistantName !== '' && mayBeCalled(first, others, assistantName, changed);
  const taken = changed.flatMap(({ from, to, otherFrom, otherTo }) => {
    const [heard, again] = [words.slice(from, to).join(''), others.slice(otherFrom, otherTo).join('')];
    const isNamed = (name: string) => {
      const more = splitWords(name).length - 1;
      const around = others.slice(Math.max(0, otherFrom - more), otherTo + more);
      return around.join('').includes(name);
    };
    const isOrder = isCalled && others.slice(0, otherTo).join('').includes(assistantName);
    const isTaken = isOrder || names.some(isNamed);
    const most = isOrder ? MAY_BE_CALLED : MAY_BE_NAME;
    // More was left out, or is there twice
    if (!isTaken || difference(soundOf(heard), soundOf(again)) > most) return [];
    const [signs = '', otherSigns = ''] = [heard, again].map((text) => SIGNS_BEHIND.exec(text)?.[0]);
    const text = again.replace(SIGNS_BEHIND, '') + (signs.trim() ? signs : otherSigns);
    return [{ from, to, text }];
  });
  for (const { from, to, text } of taken.reverse()) words.splice(from, to - from, text);
  return words.join('');
}
