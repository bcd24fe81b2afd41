import table from './binaryReleases.json';

/** The one release of a helper program that this version of the application runs. */
export interface BinaryRelease {
  readonly tag: string;
  /** SHA-256 of each file. One without it is not published yet, and never fetched. */
  readonly assets: Readonly<Record<string, string>>;
}

/** Helper programs by component, and under `baseUrl` the host that serves them unless `ORVANE_DOWNLOAD_URL` names one. */
export type BinaryReleases = Readonly<Record<string, BinaryRelease | string>>;

/** All builds of the whisper server share one tag, so it changes with all their digests. */
export const binaryReleases: BinaryReleases = table;
