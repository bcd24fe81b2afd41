// A speech model that was given the dictionary to read may answer with it, above all when it hears nothing.

import { codedError } from '../../shared/codedError.ts';
import { NOTHING_HEARD } from '../../shared/speech/nothingHeard.ts';

export const DICTIONARY_ECHO_CODE = 'DICTIONARY_ECHO';

const DELIMITER = /[,、，]/;
const TRAILING_DELIMITER = /[,、，]\s*$/;
/** What shares of its own words and of the prompt's make a text an echo. */
const COMPOSITION_THRESHOLD = 0.9;
const USAGE_THRESHOLD = 0.7;
const MAX_SHORT_FRAGMENT_CHARACTERS = 30;
/** Saying a word twice is speech. */
const LOOPED_WORD_MIN_OCCURRENCES = 3;
const MIN_CONSECUTIVE_TERM_RUN = 3;

interface FragmentAnalysis {
  readonly isPromptFragment: boolean;
  readonly hasRepeatedWords: boolean;
  readonly uniqueWordCount: number;
}

const EMPTY_FRAGMENT_ANALYSIS: FragmentAnalysis = {
  isPromptFragment: false,
  hasRepeatedWords: false,
  uniqueWordCount: 0,
};

const wordsOf = (text: string | null): string[] =>
  (text ?? '')
    .toLowerCase()
    .replace(/[^\p{L}\p{N}\p{White_Space}]/gu, '')
    .split(/\p{White_Space}+/u)
    .filter(Boolean);

const countShared = (words: ReadonlySet<string>, others: ReadonlySet<string>): number =>
  [...words].filter((word) => others.has(word)).length;

/** The text is the whole prompt, or nearly so. */
export function matchesDictionaryPrompt(text: string | null, prompt: string | null): boolean {
  const heard = wordsOf(text);
  const given = wordsOf(prompt);
  if (heard.length === 0 || given.length === 0) return false;
  if (heard.join(' ') === given.join(' ')) return true;
  const [heardSet, givenSet] = [new Set(heard), new Set(given)];
  const shared = countShared(heardSet, givenSet);
  return shared >= COMPOSITION_THRESHOLD * heardSet.size && shared >= USAGE_THRESHOLD * givenSet.size;
}

/**
 * Tells a piece of the prompt from speech. Shared words alone prove nothing, since short dictations are often made
 * of dictionary words, so the text must also go on as the prompt does.
 */
export function analyzeDictionaryPromptFragment(
  text: string | null,
  prompt: string | null,
): FragmentAnalysis {
  const heard = wordsOf(text);
  const given = new Set(wordsOf(prompt));
  if (!text || !prompt || heard.length === 0 || given.size === 0) return EMPTY_FRAGMENT_ANALYSIS;
  const unique = new Set(heard);
  const continuesPrompt = () =>
    hasLoopedWord(heard) ||
    (TRAILING_DELIMITER.test(text) && heard.join(' ').length <= MAX_SHORT_FRAGMENT_CHARACTERS) ||
    (DELIMITER.test(text) && matchesConsecutiveTermRun(heard, prompt));
  return {
    isPromptFragment: countShared(unique, given) >= COMPOSITION_THRESHOLD * unique.size && continuesPrompt(),
    hasRepeatedWords: heard.length > unique.size,
    uniqueWordCount: unique.size,
  };
}

function hasLoopedWord(words: readonly string[]): boolean {
  const counts = new Map<string, number>();
  for (const word of words) counts.set(word, (counts.get(word) ?? 0) + 1);
  return Math.max(...counts.values()) >= LOOPED_WORD_MIN_OCCURRENCES;
}

/** The words stand in the prompt in this order, over several of its entries. */
function matchesConsecutiveTermRun(words: readonly string[], prompt: string): boolean {
  const given = prompt
    .split(DELIMITER)
    .map(wordsOf)
    .filter((entry) => entry.length > 0)
    .flatMap((entry, index) => entry.map((word) => ({ word, index })));
  return given.some((first, start) => {
    const last = given[start + words.length - 1];
    return (
      last !== undefined &&
      last.index - first.index + 1 >= MIN_CONSECUTIVE_TERM_RUN &&
      words.every((word, offset) => given[start + offset]?.word === word)
    );
  });
}

/** The parts of a provider's request that may carry the dictionary. */
interface BiasedPayload {
  prompt?: string;
  contextBias?: readonly unknown[];
  keyterms?: readonly unknown[];
}

/** A provider that was never told the dictionary cannot echo it. */
export const payloadSendsDictionaryBias = ({ prompt, contextBias, keyterms }: BiasedPayload): boolean =>
  Boolean(prompt?.trim() || contextBias?.length || keyterms?.length);

/** It reads as silence to the user; the code alone tells that something was heard and discarded. */
export const dictionaryEchoError = (): Error =>
  codedError(NOTHING_HEARD.message, { code: DICTIONARY_ECHO_CODE });
