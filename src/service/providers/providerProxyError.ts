/**
 * Refusals by the proxy carry one of these codes, so that callers can tell them apart without
 * reading the message. `checkedTarget` raises the one for addresses, before any key is looked up.
 */
export type ProxyRefusal =
  | 'INVALID_URL'
  | 'INVALID_METHOD'
  | 'INVALID_BODY'
  | 'INVALID_SLOT'
  | 'API_KEY_MISSING'
  | 'ORIGIN_NOT_ALLOWED'
  | 'ORVANE_SIGNED_OUT'
  | 'COPY_NOT_ALLOWED';

/** The service will not use a stored key in the way that was asked. */
export class ProviderProxyError extends Error {
  override readonly name = 'ProviderProxyError';
  readonly code: ProxyRefusal;

  constructor(code: ProxyRefusal, message: string) {
    super(message);
    this.code = code;
  }
}

export function checkedTarget(address: string): URL {
  // Tested first, since the URL constructor would throw a TypeError without one of our codes.
  if (!URL.canParse(address)) throw new ProviderProxyError('INVALID_URL', 'Provider request URL is invalid');
  const url = new URL(address);
  if (url.protocol !== 'https:' && url.protocol !== 'http:') {
    throw new ProviderProxyError('INVALID_URL', 'Provider requests must use http or https');
  }
  if (url.username || url.password) {
    throw new ProviderProxyError('INVALID_URL', 'Provider request URL must not embed credentials');
  }
  return url;
}
