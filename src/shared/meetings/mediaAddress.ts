const MEDIA_ROOT = 'orvane-media:/';

/** Below the pages' own origin, the kept recordings lie under this path. */
export const MEDIA_PATH = '/meeting/';

/** The version gives a rebuilt file a new address, so that no player keeps the old one. */
export const mediaUrl = (noteId: number, sessionId: string, modifiedAt: number): string =>
  `${MEDIA_ROOT}${MEDIA_PATH}${noteId}/${encodeURIComponent(sessionId)}.m4a?v=${Math.round(modifiedAt)}`;

/** What an audio element is given for a recording's address: the browser seeks only in what its own origin serves. */
export const playableUrl = (url: string): string =>
  url.startsWith(MEDIA_ROOT + MEDIA_PATH) ? url.slice(MEDIA_ROOT.length) : url;
