// Whose order it is that a tool follows. Also a note of the user's own may hold somebody else's: a mail, a page of the web.
import { stemsOf } from '../../../shared/reasoning/spokenWords.ts';
import type { Reading } from './agentTool.ts';
import { lackingWords, type Sentence, sentencesOf, type Word, wordsIn } from './textChange.ts';

const FIGURE = /\p{N}/u;
/** An account, a price, an address. The model itself may count "2 eggs". */
const TELLING = /(?:\p{N}.*){3}|^(?=.*\p{L})(?:.*\p{N}){2}|[\p{L}\p{N}]\.\p{L}{2}/u;
/** So many words in a row are no chance. */
const TAKEN_OVER = 3;
/** German writes every noun as others write a name. */
const MOST_NAMES = 0.15;
/** The model may find a heading for it. */
const SAID_SHARE = 0.75;

/** Whether the user has said it in this conversation. The model may bend a word, but no figure. */
function saidBy({ said = '' }: Reading): (word: Word) => boolean {
  const [exact, stems] = [new Set(wordsIn(said).map(({ text }) => text)), stemsOf(said)];
  const isBent = (text: string) => !FIGURE.test(text) && [...stemsOf(text)].every((stem) => stems.has(stem));
  return ({ text }) => exact.has(text) || isBent(text);
}

/** Whether words come from what the model has read. Of a picture or a page nobody else knows the words. */
function readBy({ read = '', hasSeenMore }: Reading) {
  const words = wordsIn(read);
  const capitals = words.filter(({ isName }) => isName).map(({ text }) => text);
  const names = new Set(capitals.length < MOST_NAMES * words.length ? capitals : []);
  const inARow = (row: readonly Word[]) => ` ${row.map(({ text }) => text).join(' ')} `;
  const all = inARow(words);
  return {
    holds: (row: readonly Word[]) => hasSeenMore || all.includes(inARow(row)),
    names: ({ text, isName }: Word) => isName && (hasSeenMore || names.has(text)),
  };
}

/** The words of a sentence that are new, row by row. */
function newRows({ words }: Sentence, isKnown: (word: Word) => boolean): Word[][] {
  const rows: Word[][] = [[]];
  for (const word of words) {
    if (isKnown(word)) rows.push([]);
    else rows.at(-1)?.push(word);
  }
  return rows.filter((row) => row.length > 0);
}

/**
 * Who has a part in a text that takes the place of another: the user has said what is new and what goes, the model has
 * worded it, for whomever, or it holds what somebody else has written. `known` is what it may draw on as well.
 */
export function authorOf(
  after: string,
  reading: Reading,
  { before = '', known = '' } = {},
): 'user' | 'model' | 'others' {
  const [isSaid, read] = [saidBy(reading), readBy(reading)];
  const [old, written] = [wordsIn(before), wordsIn(after)];
  const had = new Set([...old, ...wordsIn(known)].map(({ text }) => text));
  const isKnown = (word: Word) => had.has(word.text) || isSaid(word);
  const isTakenOver = (row: Word[], { words }: Sentence) =>
    row.some((word) => TELLING.test(word.text) || read.names(word)) ||
    (read.holds(row) &&
      (row.length >= TAKEN_OVER || row.length === words.length || row.some(({ isName }) => isName)));
  const sentences = sentencesOf(after);
  if (sentences.some((sentence) => newRows(sentence, isKnown).some((row) => isTakenOver(row, sentence))))
    return 'others';
  const [gone, come] = [lackingWords(old, written), lackingWords(written, old)];
  const isFigure = ({ text }: Word) => FIGURE.test(text);
  // Each may give way to one that the user has said
  const untold = gone.filter((word) => isFigure(word) && !isSaid(word));
  if (untold.length > come.filter((word) => isFigure(word) && isSaid(word)).length) return 'others';
  // Also what only changes its place, or is ticked off, needs somebody who wants that
  const changed = [...written.filter(({ text }) => !had.has(text)), ...gone];
  return changed.length > 0 && changed.filter(isSaid).length >= SAID_SHARE * changed.length
    ? 'user'
    : 'model';
}

/** The user has said all of it himself, and needs no question. */
export const areSaid = (texts: readonly string[], reading: Reading): boolean =>
  texts.flatMap(wordsIn).every(saidBy(reading));
