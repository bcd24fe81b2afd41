import { credentialsIn } from '../../../shared/config/providerOrigins.ts';

export interface ProviderRequest extends RequestInit {
  /** A credential that travels in the body. Those in the headers are known without it. */
  secret?: string;
}
export type ProviderFetch = (url: string, request?: ProviderRequest) => Promise<Response>;

const REDIRECTS = new Set([301, 302, 303, 307, 308]);
const MOST_REDIRECTS = 10;
const LARGE_FILE_BYTES = 16 << 20;
/** Shorter ones are stand-ins for servers that check nothing, and would match ordinary words. */
const SHORTEST_SECRET = 8;

interface Dispatcher {
  dispatch(options: object, handler: unknown): boolean;
}

/** The runtime's own way out, system proxy included, without its five minutes for a head or a pause in a body. */
const patientDispatcher: Dispatcher = {
  dispatch(options, handler) {
    const usual: Dispatcher = Reflect.get(globalThis, Symbol.for('undici.globalDispatcher.1'));
    return usual.dispatch({ ...options, headersTimeout: 0, bodyTimeout: 0 }, handler);
  },
};

const carriesLargeFile = ({ body }: RequestInit): boolean =>
  body instanceof FormData &&
  [...body.values()].some((part) => part instanceof Blob && part.size > LARGE_FILE_BYTES);

/** The runtime keeps a copy of all that it has sent, unless a redirect is to fail the request. Null when one did. */
const fetchWithoutCopy = (url: URL, request: RequestInit): Promise<Response | null> =>
  fetch(url, { ...request, redirect: 'error' }).catch((failure) => {
    if (failure?.cause?.message !== 'unexpected redirect') throw failure;
    return null;
  });

/** The runtime would take most kinds of key along to another server, so such a redirect is answered as it came. */
async function fetchWithinOrigin(address: string, first: RequestInit = {}): Promise<Response> {
  let url = new URL(address);
  let request = { ...first, redirect: 'manual', dispatcher: patientDispatcher } as RequestInit;
  for (let redirects = 0; ; redirects++) {
    const response =
      (carriesLargeFile(request) && (await fetchWithoutCopy(url, request))) || (await fetch(url, request));
    const location = REDIRECTS.has(response.status) ? response.headers.get('location') : null;
    const next = location && URL.canParse(location, url.href) ? new URL(location, url) : null;
    if (next?.origin !== url.origin || redirects === MOST_REDIRECTS) return response;
    await response.body?.cancel();
    url = next;
    const becomesGet = response.status === 303 || (response.status < 303 && request.method === 'POST');
    if (becomesGet) request = { ...request, method: 'GET', body: null };
  }
}

export const withoutSecrets = (text: string, secrets: readonly string[]): string =>
  secrets
    .filter((secret) => secret.length >= SHORTEST_SECRET)
    .reduce((clean, secret) => clean.replaceAll(secret, '[key]'), text);

const headerEntries = (headers: RequestInit['headers'] = {}): Array<[string, string]> =>
  (Symbol.iterator in headers ? [...headers] : Object.entries(headers)) as Array<[string, string]>;

/** Servers repeat a key when they refuse it, and so does the runtime; both texts reach windows, logs and the history. */
export function hidingSecrets(send: ProviderFetch): ProviderFetch {
  return async (url, { secret = '', ...request } = {}) => {
    const secrets = [secret, ...credentialsIn(headerEntries(request.headers))];
    try {
      const response = await send(url, request);
      if (response.status < 400) return response;
      const { status, statusText, headers } = response;
      return new Response(withoutSecrets(await response.text(), secrets), { status, statusText, headers });
    } catch (failure) {
      if (!(failure instanceof Error)) throw failure;
      const message = withoutSecrets(failure.message, secrets);
      throw message === failure.message ? failure : new Error(message);
    }
  };
}

/** How the service sends whatever carries a key. It sets no time limit; callers bring their own signal. */
export const proxyFetch: ProviderFetch = hidingSecrets(fetchWithinOrigin);

/** Bytes as a request's body, or as a file in its form. */
export const blobOf = (bytes: Uint8Array, type = ''): Blob =>
  new Blob([bytes as Uint8Array<ArrayBuffer>], { type });
