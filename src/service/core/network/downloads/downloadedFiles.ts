import { readdir, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import type { Logger } from '../../../../shared/logger.ts';
import { DownloadError } from './downloadError.ts';

const STALE_TMP_AGE_MS = 24 * 60 * 60 * 1000;
const MEGABYTE = 1_000_000;

/** Answers a downloaded file's size. One that is far smaller than expected is removed and refused. */
export async function validateFileSize(path: string, expectedBytes: number): Promise<number> {
  const { size } = await stat(path);
  const least = expectedBytes * 0.9;
  if (size >= least) return size;
  await rm(path, { force: true });
  const [found, needed] = [size, least].map((bytes) => Math.round(bytes / MEGABYTE));
  throw new DownloadError(`Download appears corrupted: file is ${found}MB, expected at least ${needed}MB`, {
    code: 'ERR_FILE_TOO_SMALL',
  });
}

/** Removes what interrupted downloads left in a folder more than a day ago. Never fails. */
export async function cleanupStaleDownloads(folder: string, logger: Logger): Promise<void> {
  const names = await readdir(folder).catch(() => []);
  for (const name of names) {
    if (!name.endsWith('.tmp') && !name.startsWith('temp-extract-')) continue;
    const path = join(folder, name);
    try {
      if (Date.now() - (await stat(path)).mtimeMs <= STALE_TMP_AGE_MS) continue;
      await rm(path, { recursive: true, force: true });
      logger.info('Cleaned up stale download artifact', { path });
    } catch (error) {
      logger.debug('A stale download could not be removed', { path, error: String(error) });
    }
  }
}
