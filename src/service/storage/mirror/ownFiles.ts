export const NOTE_ENDING = '.md';
export const TRANSCRIPT_ENDING = '-transcript.md';

/** What a file is called until it is whole. */
export const unfinishedName = (name: string): string => `.${name}.orvane`;

/** Which note a file may belong to, by its name. Not a number where it belongs to none. */
export const noteIdIn = (name: string): number => Number(/^\.?([1-9]\d*)-/.exec(name)?.[1]);

/** A number is not enough: another computer, or a database that was erased since, may have given it to another note. */
export interface FiledNote {
  id: number;
  /** When it was made, in each form that its file may say. Empty where that is not known. */
  created: readonly string[];
}

export type FileKind = 'note' | 'transcript' | 'unfinished' | 'namesake';

/** Reaches behind the longest title, and holds most notes as a whole. */
export const HEAD_BYTES = 65_536;

/** Editors write times in a form of their own. */
const digitsOf = (time: string): string => time.replace(/\D/g, '').slice(0, 'YYYYMMDDhhmmss'.length);

function isNamesake(head: string, { created }: FiledNote): boolean {
  const facts = /^.*?\n---/s.exec(head)?.[0] ?? '';
  const told = /^created: .*/m.exec(facts)?.[0];
  return told !== undefined && created.length > 0 && !created.map(digitsOf).includes(digitsOf(told));
}

/**
 * Only what begins like ours is ours: the user may keep files of any name in the same place. Editors save a file with a
 * mark and line ends of their own.
 */
export function fileKindOf(name: string, head: string, note: FiledNote): FileKind | null {
  if (/^\..*\.orvane$/.test(name)) return 'unfinished';
  if (name.endsWith(NOTE_ENDING) && new RegExp(`^\uFEFF?---\\r?\\nid: ${note.id}\\r?\\n`).test(head))
    return isNamesake(head, note) ? 'namesake' : 'note';
  if (name.endsWith(TRANSCRIPT_ENDING) && /^\uFEFF?# .*?\n\r?\n\*\*Date:\*\* /s.test(head))
    return 'transcript';
  // Earlier versions wrote plain text, with a line drawn below its head.
  return name.endsWith('-transcript.txt') && /\n─{34}\r?\n/.test(head) ? 'transcript' : null;
}
