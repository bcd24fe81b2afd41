import type { IncomingMessage } from 'node:http';
import { Agent, type RequestOptions, request } from 'node:https';
import { checkServerIdentity } from 'node:tls';
import { HttpsProxyAgent } from 'https-proxy-agent';
import { httpsProxyFor } from '../../core/network/systemProxy.ts';
import { downloadError } from './downloads.ts';
import { AddressGuard, hostOf } from './privateAddresses.ts';

/** Common content delivery networks refuse requests without one. */
const USER_AGENT = 'Orvane/1.0';

export interface Network {
  guard: AddressGuard;
  proxyFor(hostname: string): string | undefined;
  /** For the head of an answer, and between two pieces of its body. */
  patienceMs: number;
  /** Trusted in place of the system's authorities. */
  ca?: RequestOptions['ca'];
}

export const systemNetwork = (): Network => ({
  guard: new AddressGuard(),
  proxyFor: httpsProxyFor,
  patienceMs: 30_000,
});

export function assertAllowed(url: URL, { guard }: Network): void {
  if (url.protocol !== 'https:')
    throw downloadError('INVALID_URL', 'Only HTTPS URLs are supported for direct downloads');
  guard.checkLiteral(url);
}

/** Answers once the head has arrived. The caller reads the body or destroys it. No redirect is followed. */
export async function publicRequest(
  method: 'HEAD' | 'GET',
  url: URL,
  cancel: AbortSignal,
  network: Network,
): Promise<IncomingMessage> {
  const { guard, ca, patienceMs } = network;
  assertAllowed(url, network);
  const proxy = network.proxyFor(url.hostname);
  if (proxy) await guard.assertPublicHost(url);
  cancel.throwIfAborted();

  const timeUp = new AbortController();
  const timer = setTimeout(() => timeUp.abort(new Error('Connection timed out')), patienceMs);
  const signal = AbortSignal.any([cancel, timeUp.signal]);
  const agent = proxy ? new HttpsProxyAgent(proxy, { signal }) : new Agent({ lookup: guard.lookup });
  const options: RequestOptions = {
    method,
    agent,
    ca,
    signal,
    headers: { 'User-Agent': USER_AGENT },
    // Through a proxy, the certificate of a bare address would be held against "localhost".
    checkServerIdentity: (_host, certificate) => checkServerIdentity(hostOf(url), certificate),
  };
  return new Promise<IncomingMessage>((resolve, reject) => {
    request(url, options, resolve)
      .on('error', (failure) => reject(signal.aborted ? signal.reason : failure))
      .end();
  }).finally(() => clearTimeout(timer));
}
