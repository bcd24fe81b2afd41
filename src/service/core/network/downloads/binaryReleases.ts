/*
 * Looks up the pinned release of a helper program, builds the address of one of its archives and
 * checks a file against a sha256. A missing release, digest or host throws, so an asset is never
 * answered without a well-formed digest.
 */
import {
  type BinaryRelease,
  type BinaryReleases,
  binaryReleases,
} from '../../../../shared/config/binaryReleases.ts';
import { requireDigest } from './downloadFile.ts';
import { ownDownloadHost } from './locateFile.ts';

interface BinaryAsset {
  component: string;
  tag: string;
  name: string;
  sha256: string;
  url: string;
}

/**
 * Takes lower-case hex only; a digest in capitals counts as missing.
 */
const isDigest = (text: string): boolean => /^[0-9a-f]{64}$/.test(text);

export function getBinaryRelease(
  component: string,
  releases: BinaryReleases = binaryReleases,
): BinaryRelease {
  // Inherited names such as `constructor` do not pass as components, and the type check below
  // turns away plain strings such as `baseUrl`.
  const release = Object.hasOwn(releases, component) ? releases[component] : undefined;
  if (typeof release === 'object') return release;
  throw new Error(`No pinned release for ${component} in binaryReleases.json`);
}

/** Where a helper program's archive lies, and what it must hash to: it is not signed. */
export function resolveBinaryAsset(
  component: string,
  name: string,
  releases: BinaryReleases = binaryReleases,
): BinaryAsset {
  const { tag, assets } = getBinaryRelease(component, releases);
  const sha256 = Object.hasOwn(assets, name) ? (assets[name] ?? '') : '';
  if (!isDigest(sha256)) throw new Error(`No pinned sha256 for ${component} ${name} in binaryReleases.json`);
  // An own host replaces only the start of the address; the digest stays the pinned one.
  const host = ownDownloadHost() || releases.baseUrl;
  if (!host) throw new Error(`No download host is named for ${component}`);
  return { component, tag, name, sha256, url: [host, component, tag, name].join('/') };
}

/** Messages call the file `label`. */
export async function verifySha256(path: string, expected: string, label: string): Promise<void> {
  // Refuses an empty or malformed digest before the file is looked at.
  if (!isDigest(expected)) throw new Error(`${label}: no sha256 to verify against`);
  await requireDigest(path, 'sha256', expected, label);
}
