/*
 * Posts a form with a large file to a local server and checks the final status. `/moved` leads to
 * `/here` on the same server, whereas the redirect of `/abroad` names another origin and comes
 * back unfollowed as 307.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { buffer } from 'node:stream/consumers';
import { expect, it, onTestFinished } from 'vitest';
import { blobOf, proxyFetch } from './proxyFetch.ts';

it.each([
  ['/here', 200],
  ['/moved', 200],
  ['/abroad', 307],
])('sends a large file to %s, and follows it only within its server', async (path, status) => {
  // One MiB above the 16 MiB from which `proxyFetch` first sends without keeping a copy.
  const size = 17 << 20;
  const server = createServer(async (request, response) => {
    // The form's boundaries add to the file's bytes, so a complete body is longer than `size`.
    const { length } = await buffer(request);
    const location = { '/moved': '/here', '/abroad': 'http://localhost:1/' }[request.url ?? ''];
    if (location) response.writeHead(307, { location }).end();
    else response.writeHead(length > size ? 200 : 400).end();
  });
  onTestFinished(() => server.close().closeAllConnections());
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const body = new FormData();
  body.append('file', blobOf(new Uint8Array(size)), 'talk.wav');
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}${path}`;
  expect((await proxyFetch(address, { method: 'POST', body })).status).toBe(status);
});
