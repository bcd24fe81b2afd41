import type { Environment } from '../../../shared/brand.ts';
import type { Logger } from '../../../shared/logger.ts';
import { messageOf } from '../../../shared/messageOf.ts';

/** Here the application's own servers listen. */
const THIS_MACHINE = ['localhost', '127.0.0.1', '[::1]'];

/**
 * Takes every `fetch` of the service through the proxy that the desktop's environment names: behind a company's proxy
 * no model could be downloaded otherwise.
 */
export async function followSystemProxy(logger: Logger, env: Environment = process.env): Promise<void> {
  const httpProxy = env.http_proxy || env.HTTP_PROXY;
  const httpsProxy = env.https_proxy || env.HTTPS_PROXY;
  if (!httpProxy && !httpsProxy) return;
  try {
    const { EnvHttpProxyAgent, setGlobalDispatcher } = await import('undici');
    const direct = [env.no_proxy || env.NO_PROXY, ...THIS_MACHINE].filter(Boolean).join(',');
    setGlobalDispatcher(new EnvHttpProxyAgent({ httpProxy, httpsProxy, noProxy: direct }));
  } catch (error) {
    logger.warn("The system's proxy cannot be used", { error: messageOf(error) });
  }
}

/** For secured connections that `fetch` does not make. */
export function httpsProxyFor(hostname: string): string | undefined {
  const { env } = process;
  const exempt = [...(env.no_proxy || env.NO_PROXY || '').split(/[\s,]+/), ...THIS_MACHINE];
  const isExempt = (entry: string) => {
    const domain = entry.toLowerCase().replace(/^\*?\.|:443$/g, '');
    return entry === '*' || hostname === domain || hostname.endsWith(`.${domain}`);
  };
  if (exempt.filter(Boolean).some(isExempt)) return undefined;
  return env.https_proxy || env.HTTPS_PROXY || env.http_proxy || env.HTTP_PROXY || undefined;
}
