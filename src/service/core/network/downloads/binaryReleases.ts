import {
  type BinaryRelease,
  type BinaryReleases,
  binaryReleases,
} from '../../../../shared/config/binaryReleases.ts';
import { ownDownloadHost } from './locateFile.ts';

export interface BinaryAsset {
  component: string;
  tag: string;
  name: string;
  sha256: string;
  url: string;
}

function getBinaryRelease(component: string, { components }: BinaryReleases = binaryReleases): BinaryRelease {
  const release = Object.hasOwn(components, component) ? components[component] : undefined;
  if (release) return release;
  throw new Error(`No pinned release for ${component} in the table of releases`);
}

/** Where a helper program's archive lies, and what it must hash to: it is not signed. */
export function resolveBinaryAsset(
  component: string,
  name: string,
  releases: BinaryReleases = binaryReleases,
): BinaryAsset {
  const { tag, assets } = getBinaryRelease(component, releases);
  const sha256 = Object.hasOwn(assets, name) ? (assets[name] ?? '') : '';
  if (!/^[0-9a-f]{64}$/.test(sha256)) {
    throw new Error(`No pinned sha256 for ${component} ${name} in the table of releases`);
  }
  const host = ownDownloadHost();
  if (!host) throw new Error(`No download host is named for ${component}`);
  return { component, tag, name, sha256, url: [host, component, tag, name].join('/') };
}
