/*
 * Checks which requests take the proxy given by `HTTP_PROXY`. One local server plays both the
 * proxy and the site behind it, and records the target of each tunnel it is asked for.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import { type AddressInfo, connect } from 'node:net';
import { getGlobalDispatcher, setGlobalDispatcher } from 'undici';
import { expect, it } from 'vitest';
import { silentLogger } from '../../../shared/logger.ts';
import { followSystemProxy } from './systemProxy.ts';

it("fetches through the system's proxy, but never from this machine", async () => {
  const asked: string[] = [];
  const server = createServer((_request, response) => response.end('model')).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  // Each tunnel leads back to this server, whatever host was asked for, so `downloads.test` needs
  // no real address.
  server.on('connect', ({ url }, client) => {
    asked.push(String(url));
    const target = connect(port, '127.0.0.1', () => client.write('HTTP/1.1 200 Connected\r\n\r\n'));
    target.pipe(client).pipe(target);
  });
  // The dispatcher is global to the process, so it is put back afterwards.
  const direct = getGlobalDispatcher();
  try {
    await followSystemProxy(silentLogger, { HTTP_PROXY: `http://127.0.0.1:${port}` });
    for (const host of ['downloads.test', `127.0.0.1:${port}`]) {
      expect(await (await fetch(`http://${host}/`)).text()).toBe('model');
    }
    // Both fetches returned the text, but only the first asked for a tunnel; the loopback address
    // was reached directly.
    expect(asked).toEqual(['downloads.test:80']);
  } finally {
    setGlobalDispatcher(direct);
    server.closeAllConnections();
    server.close();
  }
});
