import { isPlaceholderTitle } from './autoNoteTitle.ts';

/** Whole words, where the language parts them. */
const OPENING = /^(?:.{1,60}(?!\S)|.{1,60})/u;
const BLOCK_MARKS = /^(?:[\s>|]|#+\s|[*+-]\s|\d+\.\s|\[[ x]\]\s)+/i;
const LINK = /\[([^\]]*)\]\([^)]*\)/g;
const ESCAPED_OR_MARKED = /\\([^\w\s])|(\*{1,3}|`+|~~)(?=\S)(.+?)(?<=\S)\2/g;

/** Its first line, as it stands on the screen. */
export function openingOf(text: string): string {
  const [line = ''] = text.replace(BLOCK_MARKS, '').split('\n', 1);
  const shown = line.replace(LINK, '$1').replace(ESCAPED_OR_MARKED, '$1$3').trim();
  const [opening = ''] = OPENING.exec(shown) ?? [];
  return opening === shown ? shown : `${opening.trim()}…`;
}

/** A note that nobody has named is found by its first words. */
export const nameOfNote = (title: string, text: string, placeholders: readonly string[]): string =>
  (isPlaceholderTitle(title, placeholders) && openingOf(text)) || title.trim();
