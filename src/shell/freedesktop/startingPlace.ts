import { statSync } from 'node:fs';
import { basename, dirname } from 'node:path';

/** Where a file dialog starts: a folder, or a file's folder and its name. */
export function startingPlace(path: string | undefined): { folder?: string; name?: string } {
  if (!path) return {};
  const isFolder = statSync(path, { throwIfNoEntry: false })?.isDirectory() ?? false;
  return isFolder ? { folder: path } : { folder: dirname(path), name: basename(path) };
}
