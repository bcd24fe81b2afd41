import { createHash } from 'node:crypto';
import { type ImportSource, sourceFileFor } from '../../../shared/storage/importSource.ts';

export const sha256 = (text: string): string => createHash('sha256').update(text).digest('hex');

/** The same key always gives the same id, in the shape of a random UUID, and the database takes each id once. */
export function importIdentity(
  source: ImportSource,
  key: string,
): { clientNoteId: string; sourceFile: string } {
  const sourceFile = sourceFileFor(source, key);
  const hex = sha256(`orvane-${sourceFile}`);
  const variant = ((Number.parseInt(hex.charAt(16), 16) & 3) | 8).toString(16);
  const groups = [
    hex.slice(0, 8),
    hex.slice(8, 12),
    `4${hex.slice(13, 16)}`,
    variant + hex.slice(17, 20),
    hex.slice(20, 32),
  ];
  return { clientNoteId: groups.join('-'), sourceFile };
}

/** As the database writes its own times, so that imported notes sort among the others. Null outside of its years. */
export function storedTimeOf(epochMs: number): string | null {
  const date = new Date(epochMs);
  const year = date.getUTCFullYear();
  return year >= 0 && year <= 9999 ? date.toISOString().slice(0, 19).replace('T', ' ') : null;
}
