/*
 * Recognizes YouTube addresses and takes the video id out of them. The three questions about an
 * address all pass through `pageOf`, so one set of hosts decides for them.
 */
import { attempt } from '../attempt.ts';

const SHORT_LINK_HOST = 'youtu.be';
const WATCH_HOST = 'www.youtube.com';

export const YOUTUBE_HOSTS: ReadonlySet<string> = new Set([
  'youtube.com',
  WATCH_HOST,
  'm.youtube.com',
  'music.youtube.com',
  SHORT_LINK_HOST,
]);

const VIDEO_ID = /^[\w-]{11}$/;

function pageOf(address: string): URL | null {
  const url = attempt(() => new URL(address), null);
  return url && YOUTUBE_HOSTS.has(url.hostname) ? url : null;
}

export const isVideoSiteUrl = (address: string): boolean => pageOf(address) !== null;

/** A video that is watched as a part of a list is no playlist. */
export function isPlaylistUrl(address: string): boolean {
  const page = pageOf(address);
  return page?.pathname === '/playlist' && page.searchParams.has('list');
}

export function extractYouTubeVideoId(address: string): string | null {
  const page = pageOf(address);
  if (!page) return null;
  const candidates =
    page.hostname === SHORT_LINK_HOST
      ? [page.pathname.split('/')[1]]
      : [page.searchParams.get('v'), /^\/(?:shorts|embed|live)\/(.{11})/.exec(page.pathname)?.[1]];
  // A `v` that is no id does not end the search: the path is still tried.
  return candidates.find((id) => VIDEO_ID.test(id ?? '')) ?? null;
}

export const watchUrlOf = (videoId: string): string => `https://${WATCH_HOST}/watch?v=${videoId}`;
