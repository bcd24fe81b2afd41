import { readNumberedLetters } from './numberedLetters.ts';

/** More than any preview is made of; a note may be a megabyte long. */
const MOST_CHARS = 2000;

/** Before a line's words with the margin that they had when they were pasted, also those of a passage that was cut out. */
const BLOCK_MARKS = /(?<=^(?:… )?)(?:[ \t>|]|#+[ \t]|[*+-][ \t]|\d+[.)][ \t]|\[[ x]\][ \t])+/gim;
const LINK = /!?\[((?:\[[^[\]]*\]|[^[\]])*)\]\([^)]*\)|(?<!\\)<(https?:[^\s<>]*)>?/g;
/** Halves, too, as a passage may end between them. Not the stars of a sum, the lines in a file's name, nor "~20 people". */
const MARKS = /\\([^\w\s])|(?<![\p{L}\p{N}])(?:[*_`]|~~)+(?=\S)|(?<=\S)(?:[*_`]|~~)+(?![\p{L}\p{N}])|\\$/gmu;
/** Also amid letters, where nobody writes a blank: "~~周三~~周四". */
const CROSSED_OUT = /~~(?=\S)([^~\n]+)(?<=\S)~~/g;

/** The first words of a Markdown text, as they stand on the screen. */
export const withoutMarks = (markdown: string, mostChars = MOST_CHARS): string =>
  readNumberedLetters(markdown.slice(0, mostChars))
    .replace(BLOCK_MARKS, '')
    .replace(LINK, '$1$2')
    .replace(CROSSED_OUT, '$1')
    .replace(MARKS, '$1')
    .trim();
