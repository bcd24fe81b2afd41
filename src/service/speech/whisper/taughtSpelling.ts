import { editDistance } from '../../../shared/editDistance.ts';
import { literalPattern } from '../../../shared/literalPattern.ts';
import { spokenName } from '../../../shared/speech/soundsSame.ts';
import {
  areParts,
  lettersOf,
  MORE_WORDS,
  runsOf,
  SIGNS_BEHIND,
  termsOf,
  wordCount,
  wordsOf,
} from './heardWords.ts';

/** How many of its letters may be others in a long name that is the one all the same: "Kettering and Suns". */
export const SAME_NAME = 0.1;
/** The same where the model wasn't sure of what it wrote: "Astrofski" for "Ostrowski". */
const DOUBTED_NAME = 0.25;
export const MOST_WORDS = 6;
/** Not so "e.g." and "i. e." */
const OPENS_SENTENCE = /(?:^|(?<!\.\s?\p{L})[.!?…]["')\]]*\s|\n)\s*["'([]*$/u;

/** How many letters of a spoken name were heard. Another last one makes another word of it: "the Hofmanns". */
const lettersHeard = (heard: string, name: string): number =>
  heard.at(-1) === name.at(-1) ? name.length - editDistance(heard, name) : 0;

/**
 * The text with the taught spelling where a name was heard that sounds the same, however sure the model was of its own:
 * "Branigan", "Key Cloak". Ordinary words are what they are, unless each has a capital.
 */
export function spellNames(
  text: string,
  dictionary: string,
  { known, doubted }: { known: ReadonlySet<string>; doubted: ReadonlySet<string> },
): string {
  const words = wordsOf(text);
  const plain = words.map((word) => word.replace(SIGNS_BEHIND, ''));
  const terms = termsOf(dictionary).map((term) => ({
    term,
    most: wordCount(term) + MORE_WORDS,
    name: spokenName(lettersOf(term)),
  }));
  const heard = runsOf(words, MOST_WORDS).flatMap((run) => {
    const parts = plain.slice(run.start, run.start + run.count);
    const isName = parts.some((word) => !known.has(word.toLowerCase()));
    const hasCapitals = parts.every((word) => /^\p{Lu}/u.test(word));
    if (!(isName || hasCapitals) || !areParts(words, run)) return [];
    const limit = parts.every((word) => doubted.has(word)) ? DOUBTED_NAME : SAME_NAME;
    const name = spokenName(run.letters);
    return terms
      .filter(({ most }) => run.count <= most && (isName || run.count > most - MORE_WORDS))
      .map((term) => ({ ...run, ...term, heard: lettersHeard(name, term.name) }))
      .filter((found) => found.heard >= (1 - limit) * found.name.length && found.heard > 0);
  });
  const isTaken = words.map(() => false);
  // "Project Falcon" before "Falcon"
  for (const { start, count, text, term } of heard.sort((one, other) => other.heard - one.heard)) {
    if (isTaken.slice(start, start + count).includes(true)) continue;
    isTaken.fill(true, start, start + count);
    if (text.startsWith(term) || text.toLowerCase().startsWith(term)) continue;
    words.fill('', start, start + count);
    words[start] = term + (SIGNS_BEHIND.exec(text)?.[0] ?? '');
  }
  return words.join('');
}

/** The text with small letters where the user has taught them: not "has Tachycardia", but at the beginning of a sentence. */
export function setCapitals(
  text: string,
  dictionary: string,
  known: ReadonlySet<string> = new Set(),
): string {
  const lowered = text.toLowerCase();
  // The longest first: "project" is no part of a taught "Project Falcon"
  const said = termsOf(dictionary)
    .filter((term) => lowered.includes(term.toLowerCase()) && !known.has(term))
    .sort((one, other) => other.length - one.length);
  if (said.length === 0) return text;
  const taught = new Map(said.map((term) => [term.toLowerCase(), term]));
  const words = said.map(literalPattern).join('|');
  const whole = new RegExp(`(?<![\\p{L}\\p{M}\\p{N}])(?:${words})(?![\\p{L}\\p{M}\\p{N}])`, 'giu');
  return text.replace(whole, (heard, at: number) => {
    const term = taught.get(heard.toLowerCase());
    const isSmall = term !== undefined && /^\p{Ll}/u.test(term) && term === term.toLowerCase();
    if (!isSmall || heard === heard.toUpperCase()) return heard; // "API"
    return OPENS_SENTENCE.test(text.slice(0, at)) ? term.charAt(0).toUpperCase() + term.slice(1) : term;
  });
}
