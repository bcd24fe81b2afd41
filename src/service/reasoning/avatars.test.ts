/*
 * Runs serveAvatar with a stubbed fetch and checks the status together with what was asked
 * upstream, the host cut off.
 */
import { expect, it, vi } from 'vitest';
import { avatarPath } from '../../shared/avatars.ts';
import { avatarDigest, serveAvatar } from './avatars.ts';

/**
 * Trimming and lower-casing must make this equal to the digest of the plain address in the first
 * case.
 */
const DIGEST = avatarDigest(' Ann@Example.org ');

it.each([
  [avatarPath(DIGEST, 600), 'image/png', 200, [`/avatar/${avatarDigest('ann@example.org')}?d=404&s=512`]],
  [avatarPath(DIGEST, 48), 'text/html', 404, [`/avatar/${DIGEST}?d=404&s=48`]],
  [avatarPath('..%2Fother', 48), 'image/png', 400, []],
])('answers %s of the type %s with %i', async (path, type, status, asked) => {
  const send = vi.fn<typeof fetch>(
    async () => new Response('picture', { headers: { 'content-type': type } }),
  );
  expect(await serveAvatar({ url: new URL(path, 'https://app.localhost') }, send)).toMatchObject({ status });
  // An empty list shows that a refused path causes no request.
  expect(send.mock.calls.map(([url]) => String(url).replace(/^https:\/\/[^/]+/, ''))).toEqual(asked);
});
