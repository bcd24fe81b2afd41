export const NOTE_ENDING = '.md';
export const TRANSCRIPT_ENDING = '-transcript.md';

/** What a file is called until it is whole. */
export const unfinishedName = (name: string): string => `.${name}.orvane`;

/** Which note a file may belong to, by its name. Not a number where it belongs to none. */
export const noteIdIn = (name: string): number => Number(/^\.?([1-9]\d*)-/.exec(name)?.[1]);

export type OwnFile = 'note' | 'transcript' | 'unfinished';

/** Reaches behind the longest title, and holds most notes as a whole. */
export const HEAD_BYTES = 65_536;

/**
 * Only what begins like ours is ours: the user may keep files of any name in the same place. Editors save a file with a
 * mark and line ends of their own.
 */
export function ownFileKind(name: string, head: string, noteId: number): OwnFile | null {
  if (/^\..*\.orvane$/.test(name)) return 'unfinished';
  if (name.endsWith(NOTE_ENDING) && new RegExp(`^\uFEFF?---\\r?\\nid: ${noteId}\\r?\\n`).test(head))
    return 'note';
  if (name.endsWith(TRANSCRIPT_ENDING) && /^\uFEFF?# .*?\n\r?\n\*\*Date:\*\* /s.test(head))
    return 'transcript';
  // Earlier versions wrote plain text, with a line drawn below its head.
  return name.endsWith('-transcript.txt') && /\n─{34}\r?\n/.test(head) ? 'transcript' : null;
}
