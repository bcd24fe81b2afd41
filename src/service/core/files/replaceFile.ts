import { randomUUID } from 'node:crypto';
import { chmod, mkdir, realpath, rename, rm, stat, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';

/** Whatever stands under the name goes first: a link that somebody has planted there would lead the content elsewhere. */
export async function writeNewFile(
  path: string,
  content: string | Uint8Array,
  options: { flush?: boolean; mode?: number } = {},
): Promise<void> {
  await rm(path, { force: true });
  await writeFile(path, content, { ...options, flag: 'wx' });
}

/**
 * Puts whole new content in a file's place. A full disk, a crash or a power cut leaves either the old content or
 * the new, never a part. Two writers of one path must take turns.
 */
export async function replaceFile(
  path: string,
  content: string | Uint8Array,
  { mode, next = `${path}.tmp` }: { mode?: number; next?: string } = {},
): Promise<void> {
  await mkdir(dirname(path), { recursive: true });
  try {
    await writeNewFile(next, content, { flush: true, mode });
    // Some users have rights taken from every new file
    if (mode !== undefined) await chmod(next, mode);
    await rename(next, path);
  } catch (error) {
    await rm(next, { force: true });
    throw error;
  }
}

/** For a place that the user has chosen: whatever else he keeps there stays, and a link still leads to the file. */
export async function replaceChosenFile(
  path: string,
  content: string | Uint8Array,
  options: { mode?: number } = {},
): Promise<void> {
  const target = await realpath(path).catch(() => path);
  const mode = options.mode ?? (await stat(target).catch(() => null))?.mode;
  await replaceFile(target, content, { mode, next: join(dirname(target), `.${randomUUID()}.tmp`) });
}
