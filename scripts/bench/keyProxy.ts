/*
 * Times one chat request sent straight from this process and the same request sent from a page
 * through the application's proxy, and gives the differences as one figure. Both go to the same
 * local server, which has to be given an answer before each request that will take it. The key has
 * to be saved before the first proxied request, because the page's header carries only a
 * placeholder for it.
 */
import { savedKeyPlaceholder } from '../../src/shared/config/secretSlots.ts';
import { launchOrvane } from '../../tests/desktop/orvane.ts';
import type { VirtualDesktop } from '../../tests/desktop/virtualDesktop.ts';
import { startProviderServer } from '../../tests/servers/providers/providerServer.ts';
import type { Figure } from './figure.ts';
import { quietMoment } from './quietMoment.ts';

const RUNS = 41;
const REQUEST = JSON.stringify({ stream: true, messages: [{ role: 'user', content: 'word '.repeat(800) }] });

async function directly(url: string): Promise<number> {
  const askedAt = performance.now();
  const response = await fetch(url, { method: 'POST', body: REQUEST });
  // Reads to the end, while the page stops at its first chunk. The answer is one short event, so
  // the two moments lie close together.
  await response.text();
  return performance.now() - askedAt;
}

/** Runs in the page, from the call to the first piece of the answer. */
const throughProxy = (url: string) => `new Promise((resolve) => {
  const askedAt = performance.now();
  const stop = orvane.onProviderProxyEvent(({ type }) => {
    if (type !== 'chunk') return;
    stop();
    resolve(performance.now() - askedAt);
  });
  orvane.providerProxyRequest({
    requestId: crypto.randomUUID(),
    ...${JSON.stringify({
      url,
      method: 'POST',
      headers: [['authorization', `Bearer ${savedKeyPlaceholder('cleanup-custom')}`]],
      body: { kind: 'text', text: REQUEST },
    })},
  });
})`;

/** How much later a page has a model's first token than a program that asks the same server itself. */
export async function keyProxy(desktop: VirtualDesktop): Promise<Figure> {
  const server = await startProviderServer();
  const orvane = await launchOrvane(desktop, { firstRun: 'as-it-is' });
  try {
    const url = `${server.localUrl}/v1/chat/completions`;
    const answerOnce = () => server.answerNext(/chat/, () => new Response('data: {"token":"Hello"}\n\n'));
    const pill = await orvane.window('pill');
    await orvane.bridge.saveCleanupCustomKey('a key for the bench');
    await quietMoment();
    const values: number[] = [];
    for (let run = 0; run < RUNS; run++) {
      answerOnce();
      const direct = await directly(url);
      answerOnce();
      // Taking off the direct time of the same run leaves the cost of the detour: 9 ms by the
      // proxy and 3 ms directly give 6. Noise can push a value below zero.
      values.push((await pill.evaluate<number>(throughProxy(url))) - direct);
    }
    return { name: 'What the key proxy adds to a first token', unit: 'ms', aim: 10, values };
  } finally {
    await orvane.quit();
    await server.stop();
  }
}
