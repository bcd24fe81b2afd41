import type { Fields } from '../looseJson.ts';

/** Those of a note that a program reads, and sends back with its own words in them. */
const TEXTS = ['content', 'enhanced_content'] as const;

/** Short, and another one for nearly every other text. */
function printOf(text: unknown): string {
  const letters = typeof text === 'string' ? text : '';
  let sum = 0;
  for (let at = 0; at < letters.length; at++) sum = (Math.imul(sum, 31) + letters.charCodeAt(at)) | 0;
  return `${letters.length}:${sum}`;
}

/** What a program has read of a note: all of it, or what these fields hold. */
export const printsOf = (note: Fields, fields: Fields = note): Fields =>
  Object.fromEntries(
    TEXTS.filter((name) => fields[name] !== undefined).map((name) => [name, printOf(note[name])]),
  );

/** Whether a change would replace what somebody has written since the program read the note. */
export const isOutdated = (read: Fields, change: Fields, stored: Fields): boolean =>
  TEXTS.some(
    (name) => change[name] !== undefined && read[name] !== undefined && read[name] !== printOf(stored[name]),
  );
