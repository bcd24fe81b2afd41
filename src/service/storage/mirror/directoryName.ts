import { createHash } from 'node:crypto';

/** Marks a directory whose name is a digest, because some file system does not take the folder's own. */
const ENCODED_FOLDER_PREFIX = '__qv-';
const MAX_BYTES = 255;

const RESERVED_BY_WINDOWS = /^(?:con|prn|aux|nul|(?:com|lpt)[1-9¹²³])(?:\.|$)/i;

const isSafe = (name: string): boolean =>
  !/^\.\.?$|^ |[ .]$|[<>:"/\\|?*]/.test(name) &&
  ![...name].some((letter) => letter < ' ') &&
  !RESERVED_BY_WINDOWS.test(name) &&
  !name.toLowerCase().startsWith(ENCODED_FOLDER_PREFIX) &&
  Buffer.byteLength(name) <= MAX_BYTES;

/** Where the notes of a folder stand. Folders of one name in different spaces share a directory. */
export function directoryNameOf(folderName: string): string {
  const name = folderName || 'Personal';
  return isSafe(name) ? name : ENCODED_FOLDER_PREFIX + createHash('sha256').update(name).digest('hex');
}
