import { editDistance } from '../../../shared/editDistance.ts';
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

interface Heard {
  /** What the model knows by itself. */
  known: ReadonlySet<string>;
  /** What it wasn't sure of. */
  doubted: ReadonlySet<string>;
  /** Nouns have their capitals then, however they were taught. */
  isGerman?: boolean;
}

/** In small letters only within a sentence: not "has Tachycardia". */
function writtenAt(start: number, words: readonly string[], term: string): string {
  const isSmall = term === term.toLowerCase() && OPENS_SENTENCE.test(words.slice(0, start).join(''));
  return isSmall ? term.charAt(0).toUpperCase() + term.slice(1) : term;
}

/**
 * The text with the taught spelling where a name was heard that sounds the same, however sure the model was of its own:
 * "Branigan", "Key Cloak". Ordinary words are what they are, unless each has a capital.
 */
export function spellNames(
  text: string,
  dictionary: string,
  { known, doubted, isGerman = false }: Heard,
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
    return terms.flatMap(({ term, most, name: wanted }) => {
      if (run.count > most || !(isName || run.count > 1)) return [];
      const heard = lettersHeard(name, wanted);
      return heard > 0 && heard >= (1 - limit) * wanted.length ? [{ ...run, term, heard }] : [];
    });
  });
  const isTaken = words.map(() => false);
  // "Project Falcon" before "Falcon"
  for (const { start, count, text, term } of heard.sort((one, other) => other.heard - one.heard)) {
    if (isTaken.slice(start, start + count).includes(true)) continue;
    isTaken.fill(true, start, start + count);
    const [before = ''] = /^[^\p{L}\p{N}]*/u.exec(text) ?? [];
    const isSpelled = text.toLowerCase().startsWith(term.toLowerCase(), before.length);
    const said = text.slice(
      before.length,
      isSpelled ? before.length + term.length : text.search(SIGNS_BEHIND),
    );
    // "API"
    if (isSpelled && term === term.toLowerCase() && (isGerman || said === said.toUpperCase())) continue;
    words.fill('', start, start + count);
    words[start] = before + writtenAt(start, words, term) + text.slice(before.length + said.length);
  }
  return words.join('');
}
