import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterEach, expect, it } from 'vitest';
import { devServerPages, devServerPort, waitForDevServer } from './devServer.ts';

let server: Server | undefined;
afterEach(() => void server?.close());

async function answering(statuses: number[], port = 0): Promise<string> {
  server = createServer((request, response) => {
    response.writeHead(statuses.shift() ?? 200, { 'content-type': 'text/javascript' }).end(request.url);
  });
  await new Promise<void>((listening) => server?.listen(port, 'localhost', listening));
  return `http://localhost:${(server.address() as AddressInfo).port}/`;
}

it.each([
  [{ ORVANE_DEV_SERVER_PORT: '6000', VITE_PORT: '7000' }, 6000],
  [{ ORVANE_DEV_SERVER_PORT: '', VITE_PORT: '7000' }, 7000],
  [{ ORVANE_DEV_SERVER_PORT: '0' }, 5183],
  [{ ORVANE_DEV_SERVER_PORT: '65536' }, 5183],
  [{ ORVANE_DEV_SERVER_PORT: '60.5' }, 5183],
  [{ ORVANE_DEV_SERVER_PORT: 'no' }, 5183],
])('reads the port from %o', (environment, port) => {
  expect(devServerPort(environment)).toBe(port);
});

it('waits until the server has a page, or gives up', async () => {
  expect(await waitForDevServer(await answering([404, 500, 302]), 3, 0)).toBe(true);
  expect(await waitForDevServer(await answering([404, 404]), 2, 0)).toBe(false);
});

it('hands on what the server answers', async () => {
  const serve = devServerPages(await answering([]));
  const url = new URL('https://app.orvane.localhost/main.tsx?t=1');
  expect(await serve({ url, method: 'GET', headers: {} })).toEqual({
    status: 200,
    headers: { 'content-type': 'text/javascript' },
    body: new TextEncoder().encode('/main.tsx?t=1'),
  });
});

it('answers also what is asked while the server starts anew', async () => {
  const address = await answering([]);
  const serve = devServerPages(address);
  const url = new URL('https://app.orvane.localhost/');
  await serve({ url, method: 'GET', headers: {} });
  server?.closeAllConnections();
  await new Promise((closed) => server?.close(closed));
  const asked = serve({ url, method: 'GET', headers: {} });
  await answering([], Number(new URL(address).port));
  expect((await asked).status).toBe(200);
});
