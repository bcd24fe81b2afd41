import { isPlaceholderTitle } from './autoNoteTitle.ts';
import { withoutMarks } from './withoutMarks.ts';

/** Whole words, where the language parts them. */
const OPENING = /^(?:.{1,60}(?!\S)|.{1,60})/u;

/** Lists have no more characters of a note, and a long one is not to be read through for its name. */
export const PREVIEW_LENGTH = 600;

/** Its first line, as it stands on the screen. */
export function openingOf(text: string): string {
  const [shown = ''] = withoutMarks(text.slice(0, PREVIEW_LENGTH)).split(/\s*\n/, 1);
  const [opening = ''] = OPENING.exec(shown) ?? [];
  // Of a line that leads to a list
  return opening === shown ? shown.replace(/\s*[:：]$/, '') : `${opening.trim()}…`;
}

/** A note that nobody has named is found by its first words. */
export const nameOfNote = (title: string, text: string, placeholders: readonly string[]): string =>
  (isPlaceholderTitle(title, placeholders) && openingOf(text)) || title.trim();
