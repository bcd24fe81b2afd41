import { isAbortError } from './async/abortError.ts';
import { codedError } from './codedError.ts';
import { parseUrl } from './config/urlUtils.ts';
import type { Logger } from './logger.ts';
import { messageOf } from './messageOf.ts';

interface NetworkError {
  code: string;
  messageKey: string;
}

const CAUSES: Readonly<Record<string, readonly string[]>> = {
  'streaming.errors.cloudUnreachable.dnsBlocked': ['ENOTFOUND', 'EAI_AGAIN'],
  'streaming.errors.cloudUnreachable.refused': ['ECONNREFUSED', 'ECONNRESET', 'EPIPE', 'UND_ERR_SOCKET'],
  'streaming.errors.cloudUnreachable.timeout': [
    'ETIMEDOUT',
    'UND_ERR_CONNECT_TIMEOUT',
    'TimeoutError',
    'AbortError',
  ],
  'streaming.errors.cloudUnreachable.generic': [
    'ENETUNREACH',
    'EHOSTUNREACH',
    // All that is left to tell when the failure came through the bridge, or from a page's own request
    'fetch failed',
    'Failed to fetch',
  ],
  'streaming.errors.cloudUnreachable.tls': [
    'CERT_HAS_EXPIRED',
    'UNABLE_TO_VERIFY_LEAF_SIGNATURE',
    'DEPTH_ZERO_SELF_SIGNED_CERT',
    // A hotel's network answers in everybody's place until the user has signed in
    'ERR_TLS_CERT_ALTNAME_INVALID',
  ],
};

/** The likely cause in the user's network; null for a failure of another kind. A code decides before name and words. */
export function classifyNetworkError(error: unknown): NetworkError | null {
  const { code, cause, name, message } = Object(error);
  for (const sign of [code ?? cause?.code, name, message]) {
    const messageKey = Object.keys(CAUSES).find((key) => CAUSES[key]?.includes(sign));
    if (messageKey) return { code: sign, messageKey };
  }
  return null;
}

/** Neither the query nor the error's own words are logged: either may hold a key. */
export function classifyAndLog(error: unknown, logger: Logger, address = ''): NetworkError | null {
  const found = classifyNetworkError(error);
  const url = parseUrl(address);
  if (found)
    logger.warn('Network error', { code: found.code, host: url?.host, path: url?.pathname }, 'network');
  return found;
}

/** The runtime's "fetch failed" tells a user nothing, so such a failure is given its likely cause. */
export function withNetworkCause(error: unknown): unknown {
  const found = isAbortError(error) ? null : classifyNetworkError(error);
  if (!found) return error;
  const message = `The provider could not be reached: ${messageOf(error)} (${found.code})`;
  return codedError(message, { code: 'NETWORK_ERROR', messageKey: found.messageKey });
}
