// Whose order it is that a tool follows. Also a note of the user's own may hold somebody else's: a mail, a page of the web.
import { wordsOf } from '../../../shared/reasoning/spokenWords.ts';
import type { Reading } from './agentTool.ts';

/** The model may find a title for it. */
const DICTATED_SHARE = 0.75;

/** Whether a text says only what the user has just said, beside what stood there before. */
export function isDictated(text: string, { question = '' }: Reading, before = ''): boolean {
  const [said, known] = [wordsOf(question), wordsOf(before)];
  const written = [...wordsOf(text)].filter((word) => !known.has(word));
  // An account's number is no word
  const figures = text.match(/\p{N}+/gu) ?? [];
  if (!figures.every((figure) => `${question} ${before}`.includes(figure))) return false;
  return written.filter((word) => said.has(word)).length >= DICTATED_SHARE * written.length;
}

/** The user looks at that note, or has called it by its name. */
export function isMeant(
  { id, title }: { id: number; title: string },
  { shownNoteId, said = '' }: Reading,
): boolean {
  const names = [...wordsOf(title)];
  const called = wordsOf(said);
  return id === shownNoteId || (names.length > 0 && names.every((name) => called.has(name)));
}
