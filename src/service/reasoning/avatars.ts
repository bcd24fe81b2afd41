/*
 * Answers a page's request for an avatar by fetching the picture from Gravatar on the page's
 * behalf. The path carries the MD5 digest of an address and the query carries the size; both are
 * checked before anything is sent. Pictures and misses may be cached for a day, while a bad
 * request or a failed fetch gets no cache header.
 */
import { createHash } from 'node:crypto';
import { AVATAR_PATH, LARGEST_AVATAR } from '../../shared/avatars.ts';
import type { PageRequest, PageResponse } from '../../shell/index.ts';

const AVATAR_SERVICE = 'https://www.gravatar.com';
const TIME_LIMIT_MS = 10_000;
/** Nothing that could run as a document of the pages' own origin. */
const PICTURE_TYPES = /^image\/(png|jpeg|gif|webp)$/;
const FOR_A_DAY = { 'cache-control': 'max-age=86400' };

export const avatarDigest = (email: string): string =>
  createHash('md5').update(email.trim().toLowerCase()).digest('hex');

async function fetchAvatar(url: URL, send: typeof fetch): Promise<PageResponse> {
  const digest = url.pathname.slice(AVATAR_PATH.length);
  const size = Number(url.searchParams.get('s'));
  // A missing size becomes 0 and a wordy one NaN, and both fail the range test.
  if (!/^[0-9a-f]{32}$/.test(digest) || !(size >= 1 && size <= LARGEST_AVATAR)) return { status: 400 };
  const response = await send(`${AVATAR_SERVICE}${AVATAR_PATH}${digest}?d=404&s=${size}`, {
    signal: AbortSignal.timeout(TIME_LIMIT_MS),
  });
  const body = new Uint8Array(await response.arrayBuffer());
  const type = response.headers.get('content-type') ?? '';
  return response.ok && PICTURE_TYPES.test(type)
    ? { status: 200, headers: { 'content-type': type, ...FOR_A_DAY }, body }
    : { status: 404, headers: FOR_A_DAY };
}

/** Without the network a page shows initials. */
export const serveAvatar = ({ url }: Pick<PageRequest, 'url'>, send = fetch): Promise<PageResponse> =>
  fetchAvatar(url, send).catch(() => ({ status: 502 }));
