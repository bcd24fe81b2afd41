import { WebSocket } from 'ws';
import { httpsProxyFor } from './systemProxy.ts';

export type OpenSocket = (url: string, headers?: Record<string, string>) => Promise<WebSocket>;

/** A socket that has begun to open, through the system's proxy where there is one. */
export const openSocket: OpenSocket = async (url, headers = {}) => {
  const proxy = httpsProxyFor(new URL(url).hostname);
  const agent = proxy ? new (await import('https-proxy-agent')).HttpsProxyAgent(proxy) : undefined;
  // Without a listener, the error of a socket that is closed while it opens ends the process.
  return new WebSocket(url, { headers, agent, perMessageDeflate: false }).on('error', () => undefined);
};
