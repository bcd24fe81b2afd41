import type { ProviderFetch } from '../../core/network/proxyFetch.ts';
import type { LocalInference } from './localInference.ts';

/**
 * The windows' chats with the local server pass as requests to a provider. It is busy until each has been read, and gets
 * the window that each needs.
 */
export function watchChats(inference: Pick<LocalInference, 'turnAt'>, fetch: ProviderFetch): ProviderFetch {
  return (url, request) => {
    const address = new URL(url);
    const inTurn = inference.turnAt(address.host, String(request?.body ?? ''), request?.signal ?? undefined);
    if (!inTurn) return fetch(url, request);
    return new Promise((resolve, reject) => {
      inTurn(async ({ port, key }) => {
        address.port = String(port);
        const headers = new Headers(request?.headers);
        headers.set('authorization', `Bearer ${key}`);
        const response = await fetch(address.href, { ...request, headers });
        if (!response.body) return resolve(response);
        const { readable, writable } = new TransformStream();
        resolve(new Response(readable, response));
        await response.body.pipeTo(writable);
      }).catch(reject);
    });
  };
}
