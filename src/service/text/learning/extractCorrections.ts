import { editDistance } from '../../../shared/editDistance.ts';
import { latinLetters } from '../../../shared/latinLetters.ts';
import { type HowHeard, SURE_OF_WORD, surenessOf } from '../../../shared/speech/howHeard.ts';
import { soundsSame } from '../../../shared/speech/soundsSame.ts';
import { findSubstitutions } from './findSubstitutions.ts';

/** A field at most this many times as long as the pasted text is compared whole. */
const FIELD_RATIO = 1.5;
/** The part of its words that a place in a longer field shares with the pasted text. */
const PLACE_RATIO = 0.3;
/** Where more words were replaced, the user said something else. */
const REWRITE_RATIO = 0.5;
const SHORTEST_WORD = 3;
/** Changed letters by length. A misheard name can differ much from its spelling. */
const DISTANCE_RATIO = 0.65;

/** What there is to know of the words of a pasted text. */
export interface Listener {
  /** How they were heard. Null where the engine doesn't tell. */
  heard: HowHeard | null;
  /** Those that it need not be taught. */
  known: ReadonlySet<string>;
}

const lettersOf = (word: string) => latinLetters(word).replace(/[^\p{L}\p{N}]/gu, '');

/** Whether the engine has misheard a word, or misspelled a name. Who changes one that it was sure of has changed his mind. */
function wasMisheard(word: string, corrected: string, { heard, known }: Listener): boolean {
  if (known.has(corrected.toLowerCase())) return false;
  if (soundsSame(lettersOf(word), lettersOf(corrected))) return true;
  return !known.has(corrected) && (surenessOf(heard, word) ?? 0) < SURE_OF_WORD;
}

/**
 * The words whose spelling the user has corrected in the field that a text was pasted into. `firstValue` is what stood
 * there before.
 */
export function extractCorrections(
  pastedText: string,
  fieldValue: string,
  taught: readonly string[],
  firstValue = '',
  listener: Listener = { heard: null, known: new Set() },
): string[] {
  if (fieldValue === pastedText) return [];
  const pasted = tokenize(pastedText);
  const pairs = findSubstitutions(pasted, findEditedRegion(pastedText, fieldValue, firstValue));
  if (pairs.length > pasted.length * REWRITE_RATIO) return [];
  const known = [...taught, ...wordsAsTheyStood(pastedText, firstValue)];
  const taken = new Set(known.map((word) => word.toLowerCase()));
  const learned: string[] = [];
  for (const [heard, word] of pairs) {
    const key = word.toLowerCase();
    if (taken.has(key) || word.length < SHORTEST_WORD || !wasMisheard(heard, word, listener)) continue;
    // A time or a telephone number belongs to nobody's vocabulary
    if (!/\p{L}/u.test(word)) continue;
    const longer = Math.max(heard.length, word.length);
    if (editDistance(heard.toLowerCase(), key) / longer > DISTANCE_RATIO) continue;
    taken.add(key);
    learned.push(word);
  }
  return learned;
}

/** From its first letter to its last. Many scripts write vowels as marks, which belong to it. */
const WORD = /[\p{L}\p{M}\p{N}_](?:.*[\p{L}\p{M}\p{N}_])?/u;

/** Without the signs around each word. */
export const tokenize = (text: string): string[] =>
  text.split(/\s+/).flatMap((piece) => WORD.exec(piece)?.[0] ?? []);

/** Letters that the user typed up against the pasted text have become a part of its words. */
function wordsAsTheyStood(pastedText: string, firstValue: string): string[] {
  const start = firstValue.lastIndexOf(pastedText);
  if (start < 0) return [];
  const before = firstValue.slice(0, start).split(/\s/).at(-1);
  const after = firstValue.slice(start + pastedText.length).split(/\s/, 1);
  return tokenize(`${before}${pastedText}${after}`);
}

/** The words that stand for the pasted text in a field that may hold much else. None when it was not edited. */
function findEditedRegion(pastedText: string, fieldValue: string, firstValue: string): string[] {
  const words = tokenize(fieldValue);
  if (fieldValue.length <= pastedText.length * FIELD_RATIO) return words;
  const pasted = tokenize(pastedText.toLowerCase());
  if (fieldValue.includes(pastedText)) {
    const start = findEditedCopy(pastedText, fieldValue, firstValue);
    return start < 0 ? [] : tokenize(fieldValue.slice(start)).slice(0, pasted.length);
  }
  const { start, shared } = findBestPlace(pasted, tokenize(fieldValue.toLowerCase()));
  return shared < pasted.length * PLACE_RATIO ? words : words.slice(start, start + pasted.length);
}

/** Where the text stood that was edited, though the field still holds another like it; -1 when none was. */
function findEditedCopy(pastedText: string, fieldValue: string, firstValue: string): number {
  const copiesIn = (text: string) => text.split(pastedText).length;
  if (copiesIn(fieldValue) >= copiesIn(firstValue)) return -1;
  let edit = 0;
  while (firstValue[edit] === fieldValue[edit]) edit++;
  return firstValue.lastIndexOf(pastedText, edit);
}

/** Where as many words as possible stand in the same order, without a gap. */
function findBestPlace(pasted: readonly string[], words: readonly string[]) {
  let best = { start: 0, shared: 0 };
  for (let start = 0; start + pasted.length <= words.length; start++) {
    let shared = 0;
    for (let offset = 0; offset < pasted.length; offset++) {
      if (words[start + offset] === pasted[offset]) shared++;
    }
    if (shared > best.shared) best = { start, shared };
  }
  return best;
}
