/*
 * Runs the sign-in flow against its real loopback server, with the test in the browser's place.
 * `begin` starts a flow that hands over its address instead of opening it, and reads the redirect
 * address, state and challenge from that. `visit` then sends requests to the server, while
 * `outcome` settles with the callback's values or the error's message.
 */
import { createHash } from 'node:crypto';
import { expect, test, vi } from 'vitest';
import { deferred } from '../../../../shared/async/deferred.ts';
import { type LoopbackFlow, OAuthFlowError, runOAuthLoopbackFlow } from './loopbackFlow.ts';

async function begin(changes: Partial<LoopbackFlow<unknown>> = {}) {
  const opened = deferred<URL>();
  // The rejection is turned into its message right here, so a flow that fails before the test
  // awaits it raises no unhandled rejection.
  const outcome = runOAuthLoopbackFlow({
    buildAuthUrl: (back, state, challenge) =>
      `https://id.example/?${new URLSearchParams({ back, state, challenge })}`,
    // Returning the arguments lets a test see the code, redirect address and verifier as the
    // flow's result.
    handleCallback: async (...values) => values,
    openExternalUrl: async (url) => opened.resolve(new URL(url)),
    resultPage: { success: 'Welcome', failure: (code) => `Because of ${code}` },
    ...changes,
  }).catch((error: Error) => error.message);
  const asked = Object.fromEntries((await opened.promise).searchParams);
  // `STATE` in a path stands for the flow's real state, which is random in each run.
  const visit = async (path: string) => {
    const response = await fetch(new URL(path.replace('STATE', `${asked.state}`), asked.back));
    return [response.status, /<p>(.*)<\/p>/.exec(await response.text())?.[1]];
  };
  return { outcome, asked, visit };
}

test('waits through other visits for the redirect, and proves that it asked for it', async () => {
  const { outcome, asked, visit } = await begin({ callbackPath: '/callback' });
  // None of these visits may end the flow, not even the error, since it comes without the state.
  for (const [path, status] of [
    ['/favicon.ico', 404],
    ['/callback', 400],
    ['/callback?error=access_denied', 400],
    ['/callback?code=abc&state=forged', 400],
  ] as const)
    expect((await visit(path))[0]).toBe(status);
  expect(await visit('/callback?code=abc&state=STATE')).toEqual([200, 'Welcome']);
  const [code, back, verifier = ''] = (await outcome) as string[];
  // The challenge is the hash of the verifier, so hashing it again shows that the two belong
  // together.
  const challenge = createHash('sha256').update(verifier).digest('base64url');
  expect([code, back, challenge]).toEqual(['abc', asked.back, asked.challenge]);
  await expect(visit('/callback')).rejects.toThrow();
});

// `<` has character code 60, hence `&#60;` on the page, while the error's message keeps the plain
// text.
test.each([
  ['/?error=<b>&state=STATE', 200, 'Because of &#60;b&#62;', 'OAuth error: <b>'],
  ['/?code=abc&state=STATE', 200, 'Because of no_email', 'Nobody'],
])('the redirect to %s fails', async (path, status, page, message) => {
  const { outcome, visit } = await begin({
    handleCallback: () => Promise.reject(new OAuthFlowError('no_email', 'Nobody')),
  });
  expect([await visit(path), await outcome]).toEqual([[status, page], message]);
});

test('ends when it is cancelled, or when nobody answers', async () => {
  const handleCallback = vi.fn();
  // The address is opened before `onStart` runs, so `begin` still receives it from a flow that is
  // cancelled at once.
  const cancelled = await begin({ handleCallback, onStart: ({ cancel }) => cancel() });
  const forgotten = await begin({ handleCallback, timeoutMs: 5 });
  expect([await cancelled.outcome, await forgotten.outcome]).toEqual([
    'OAuth flow cancelled',
    'OAuth flow timed out',
  ]);
  expect(handleCallback).not.toHaveBeenCalled();
});
