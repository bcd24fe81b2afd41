import type { PageRequest, PageResponse, ShellOptions } from '../index.ts';
import type { Session } from './debuggingPipe.ts';
import type { HeaderEntry, PausedRequest } from './protocol.ts';

interface PrivateOriginNeeds extends Pick<ShellOptions, 'origin' | 'serve' | 'forward' | 'log'> {
  browser: Session;
  /** The first page of a new window, by the token it was opened with, once the window is ready for it. */
  firstPage(token: string): Promise<string> | undefined;
  /** Whether a frame may show this address of the private origin. */
  isAllowedAppNavigation(frameId: string, url: URL): boolean;
  /** A window's page wanted to leave for another address. */
  onForeignNavigation(frameId: string, url: string): void;
}

/** The browser's pipe breaks on a message of a hundred megabytes, and with it every window. */
const LARGEST_BODY = 50_000_000;
/** Below this path a new window's first request arrives; the rest of the path is the window's token. */
export const OPENING_PATH = '/open-window/';
/** The first page of a window that nobody has asked for yet. */
export const EMPTY_PAGE = '';

/** Answers every request of every page, worker and frame; the browser itself reaches no network. */
export class PrivateOrigin {
  readonly #needs: PrivateOriginNeeds;

  constructor(needs: PrivateOriginNeeds) {
    this.#needs = needs;
    needs.browser.on('Fetch.requestPaused', (paused) => void this.#answer(paused));
  }

  async start(): Promise<void> {
    await this.#needs.browser.send('Fetch.enable', { patterns: [{ urlPattern: '*' }] });
  }

  async #answer(paused: PausedRequest): Promise<void> {
    const { browser, log } = this.#needs;
    try {
      const response = await this.#respond(paused);
      if ((response?.body?.length ?? 0) > LARGEST_BODY)
        throw new Error('The answer is too large for one piece');
      if (response) {
        browser.tell('Fetch.fulfillRequest', {
          requestId: paused.requestId,
          responseCode: response.status,
          responseHeaders: headerEntries(response.headers ?? {}),
          body: base64(response.body ?? ''),
        });
      } else {
        // "Aborted" leaves the page where it is
        browser.tell('Fetch.failRequest', { requestId: paused.requestId, errorReason: 'Aborted' });
      }
    } catch (error) {
      log?.(`A page's request failed: ${paused.request.url}`, error);
      browser.tell('Fetch.failRequest', { requestId: paused.requestId, errorReason: 'Failed' });
    }
  }

  async #respond(paused: PausedRequest): Promise<PageResponse | null> {
    const { origin, serve, firstPage, isAllowedAppNavigation, onForeignNavigation, log } = this.#needs;
    const url = new URL(paused.request.url);
    const isDocument = paused.resourceType === 'Document';
    if (url.origin !== origin) {
      if (!isDocument) return this.#forward(pageRequest(url, paused));
      onForeignNavigation(paused.frameId, url.href);
      return null;
    }
    if (url.pathname.startsWith(OPENING_PATH)) {
      const page = await firstPage(url.pathname.slice(OPENING_PATH.length));
      if (page === EMPTY_PAGE) return { status: 200, headers: { 'content-type': 'text/html' } };
      return page === undefined ? null : { status: 302, headers: { location: page } };
    }
    if (isDocument && !isAllowedAppNavigation(paused.frameId, url)) {
      log?.('Blocked navigation', url.href);
      return null;
    }
    const response = await serve(pageRequest(url, paused));
    if (isDocument && response.status >= 400) throw new Error(`The page is missing (${response.status})`);
    return response;
  }

  /** Whoever forwards decides what is allowed, so the browser is told that the other side allows all of it. */
  async #forward(request: PageRequest): Promise<PageResponse | null> {
    const { forward, origin } = this.#needs;
    if (!forward) return null;
    const allowed = { 'access-control-allow-origin': origin, 'access-control-allow-credentials': 'true' };
    const asksFirst = request.method === 'OPTIONS' && 'access-control-request-method' in request.headers;
    if (asksFirst) {
      return {
        status: 204,
        headers: {
          ...allowed,
          'access-control-allow-methods': request.headers['access-control-request-method'] ?? '',
          'access-control-allow-headers': request.headers['access-control-request-headers'] ?? '',
          'access-control-allow-private-network': 'true',
        },
      };
    }
    const response = await forward(request);
    if (!response) return null;
    const headers = lowerCaseNames(response.headers ?? {});
    const readable = { 'access-control-expose-headers': Object.keys(headers).join(', ') };
    return { ...response, headers: { ...headers, ...allowed, ...readable } };
  }
}

function pageRequest(url: URL, { request }: PausedRequest): PageRequest {
  const headers = lowerCaseNames(request.headers);
  const range = /^bytes=(\d+)-(\d*)$/.exec(headers.range ?? '');
  const parts = request.postDataEntries?.map(({ bytes }) => Buffer.from(bytes ?? '', 'base64'));
  return {
    url,
    method: request.method,
    headers,
    ...(range && { range: range[2] ? [Number(range[1]), Number(range[2])] : [Number(range[1])] }),
    ...(parts && { body: Buffer.concat(parts) }),
  };
}

const lowerCaseNames = (headers: Record<string, string>): Record<string, string> =>
  Object.fromEntries(Object.entries(headers).map(([name, value]) => [name.toLowerCase(), value]));

const headerEntries = (headers: Record<string, string>): HeaderEntry[] =>
  Object.entries(headers).map(([name, value]) => ({ name, value }));

const base64 = (body: Uint8Array | string): string =>
  (typeof body === 'string'
    ? Buffer.from(body)
    : Buffer.from(body.buffer, body.byteOffset, body.byteLength)
  ).toString('base64');
