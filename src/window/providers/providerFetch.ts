import { bridge } from '../bridge/index.ts';
import { flushPendingSecretWrites } from '../settings/index.ts';
import { ProviderTunnel } from './providerTunnel.ts';

const tunnel = new ProviderTunnel({ bridge, flushPendingSecretWrites });

/** The page's only `fetch`. Where a key belongs, it takes the placeholder of the saved one. */
export const providerFetch: typeof fetch = (input, options) => tunnel.fetch(input, options);

export const registerProxiedOrigin = (origin: string | null | undefined): void =>
  tunnel.registerProxiedOrigin(origin);
