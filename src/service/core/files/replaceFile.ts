import { chmod, mkdir, rename, rm, writeFile } from 'node:fs/promises';
import { dirname } from 'node:path';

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
  { mode }: { mode?: number } = {},
): Promise<void> {
  const next = `${path}.tmp`;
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
