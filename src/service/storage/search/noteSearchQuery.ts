import { foldLetters, groupedNumbersOf, joinNumbers } from '../../../shared/search/letters.ts';
import { isUnspaced, UNSPACED_LETTER } from '../../../shared/unspaced.ts';

const WORD = /[\p{L}\p{N}][\p{L}\p{M}\p{N}]*/gu;

const UNSPACED = new RegExp(`(${UNSPACED_LETTER}+)`, 'v');

/** Nobody knows where a word ends, so each letter is indexed with the next one. */
const pairsOf = (clause: string): string[] => {
  const letters = [...clause];
  return letters.map((letter, at) => letter + (letters[at + 1] ?? ''));
};

/** Earlier versions tell "ı" from "i", and read and write the same index whenever one is back. */
const foldAsBefore = (text: string): string => text.split('ı').map(foldLetters).join('ı');

/** The words of a text as the index has them, each once: a number in its groups, and in one piece. */
export function indexedWords(text: string): Set<string> {
  const words = wordsOf([text, ...groupedNumbersOf(text).map(joinNumbers)].join('\n'));
  return text.includes('ı') ? new Set([...words, ...wordsOf(text, foldAsBefore)]) : words;
}

function wordsOf(text: string, fold = foldLetters): Set<string> {
  const words = new Set<string>();
  for (const [word] of fold(text).matchAll(WORD)) {
    if (!isUnspaced(word)) words.add(word);
    else
      for (const part of word.split(UNSPACED))
        for (const one of isUnspaced(part) ? pairsOf(part) : [part]) if (one) words.add(one);
  }
  return words;
}

/** What a user typed can hold anything; none of it but the words reaches the index. */
export function searchWords(input: unknown): string[] {
  const words = [...wordsOf(typeof input === 'string' ? input : '')];
  // The last letter of a clause stands alone in the index only where a clause ends with it
  const isCovered = (word: string) =>
    isUnspaced(word) && words.some((other) => other !== word && other.endsWith(word));
  return words.filter((word) => !isCovered(word));
}

/** In the language of the full-text index: a note passes when each word begins one of its own. Empty without words. */
export const matchWords = (words: readonly string[]): string => words.map((word) => `"${word}"*`).join(' ');

const asTheyAre = (query: string): string =>
  searchWords(query)
    .map((word) => `"${word}"`)
    .join(' ');

/** "Gruenwald" for "Grünwald", as whoever has no key for an umlaut writes it, or the other way. */
function respelled(query: string): string[] {
  const short = query.replace(/([aou])e/gi, '$1');
  const long = query.normalize('NFC').replace(/[äöü]/gi, (letter) => `${foldLetters(letter)}e`);
  return [short, long].filter((spelling) => spelling !== query);
}

/** With numbers in one piece, with other umlauts, or as an earlier version has indexed it. */
export function otherSpellings(query: string): string[] {
  const joined = joinNumbers(query);
  return [
    ...(joined === query ? [] : [matchWords(searchWords(joined))]),
    ...respelled(query).map(asTheyAre),
    ...(query.includes('ı') ? [matchWords([...wordsOf(query, foldAsBefore)])] : []),
  ];
}

/** For each word by itself, in the language of the full-text index. */
export function matchEachWord(query: string): string[] {
  const words = searchWords(query);
  const others = respelled(query)
    .map(searchWords)
    .filter(({ length }) => length === words.length);
  return words.map((word, at) =>
    [matchWords([word]), ...others.map((spelled) => `"${spelled[at]}"`)].join(' OR '),
  );
}

export const buildNoteSearchQuery = (input: unknown): string => matchWords(searchWords(input));
