/** An imported note keeps its origin in `source_file`: this word, a colon, and its key in the other application. */
export type ImportSource = 'granola' | 'macwhisper';

export const sourceFileFor = (source: ImportSource, key: string): string => `${source}:${key}`;

interface LibraryOrigin {
  key: string;
  /** Set on a note that another tool cut off the imported recording. */
  part: number | null;
}

/** Null for a note that did not come from MacWhisper's library. */
export function parseImportSourceFile(sourceFile: unknown): LibraryOrigin | null {
  const match = typeof sourceFile === 'string' && /^macwhisper:(.*?)(?:#part(\d{1,3}))?$/s.exec(sourceFile);
  return match ? { key: match[1] ?? '', part: match[2] ? Number(match[2]) : null } : null;
}

/** It came with a title of its own; only a part that was cut off it has none. */
export const titledOnImport = (sourceFile: unknown): boolean =>
  parseImportSourceFile(sourceFile)?.part === null;
