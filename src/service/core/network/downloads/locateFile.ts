import { posix } from 'node:path';
import { readBrandEnv } from '../../../../shared/brand.ts';
import type { PublishedFile } from '../../../../shared/config/modelRegistry/publishedFiles.ts';
import { DownloadError } from './downloadError.ts';
import { findReleaseAsset } from './findReleaseAsset.ts';

/** A host that serves the files with pinned digests in their publishers' place. */
export const ownDownloadHost = (): string | undefined =>
  readBrandEnv('DOWNLOAD_URL', process.env)?.replace(/\/+$/, '');

/** Where to fetch a file, and what it must hash to. */
export async function locateFile(
  { downloadUrl, sha256, releaseUrl }: PublishedFile,
  fetch?: typeof globalThis.fetch,
): Promise<{ url: string; sha256?: string }> {
  if (downloadUrl === null) throw new DownloadError('This model is not published for download');
  const name = posix.basename(downloadUrl);
  if (sha256) {
    const host = ownDownloadHost();
    return { url: host ? `${host}/models/${sha256.slice(0, 12)}/${name}` : downloadUrl, sha256 };
  }
  if (!releaseUrl) return { url: downloadUrl };
  return { url: downloadUrl, sha256: (await findReleaseAsset('model', releaseUrl, name, fetch)).sha256 };
}
