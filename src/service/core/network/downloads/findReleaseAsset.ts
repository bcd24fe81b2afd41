/*
 * Reads a release's record and picks one file from its assets, along with the hash to check it by.
 * A missing list, asset or digest each ends in its own error, while a missing tag only leaves the
 * version empty.
 */
import { fetchJson } from './fetchJson.ts';

interface ReleaseRecord {
  tag_name?: string;
  assets?: Array<{ name: string; browser_download_url: string; size?: number; digest?: string }>;
}

export interface ReleaseAsset {
  name: string;
  url: string;
  sha256: string;
  version: string;
  size?: number | undefined;
}

/** Looks a file up in a release's record, and refuses one without a digest. Messages call it `title`. */
export async function findReleaseAsset(
  title: string,
  releaseUrl: string,
  wanted: string | RegExp,
  fetch?: typeof globalThis.fetch,
): Promise<ReleaseAsset> {
  const token = process.env.GITHUB_TOKEN || process.env.GH_TOKEN;
  const headers = {
    Accept: 'application/vnd.github+json',
    ...(token && { Authorization: `Bearer ${token}` }),
  };
  // `Object` turns a JSON `null` into an empty object, so the check below reports it instead of
  // the destructuring throwing.
  const { assets, tag_name: version = '' }: ReleaseRecord = Object(
    await fetchJson(releaseUrl, { headers, ...(fetch && { fetch }) }),
  );
  if (!Array.isArray(assets)) throw new Error(`Could not fetch ${title} release info`);
  const isExact = typeof wanted === 'string';
  const asset = assets.find(({ name }) => (isExact ? name === wanted : wanted.test(name)));
  if (!asset) throw new Error(`No ${title} asset found in release${isExact ? ` (expected ${wanted})` : ''}`);
  // `sha256:ab12` becomes `ab12`, the bare form that callers compare.
  const sha256 = asset.digest?.replace(/^sha256:/, '');
  if (!sha256) throw new Error(`The release reported no digest for ${title}`);
  return { name: asset.name, url: asset.browser_download_url, sha256, version, size: asset.size };
}
