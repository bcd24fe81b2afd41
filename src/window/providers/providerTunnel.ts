/*
 * Imitates `fetch` by handing each request to the service over the bridge and rebuilding its
 * answer as a `Response`. The head comes back as the reply to the call, while the body arrives as
 * separate events that are matched by request id and fed into a stream. One subscription serves
 * all requests and passes each event to the listener registered under its id. A request is over
 * when its listener is removed, be it by an end, an error, an abort or a cancelled body, and that
 * removal also decides whether the service must be told to stop.
 */
import { createAbortError } from '../../shared/async/abortError.ts';
import type { Bridge } from '../../shared/bridge/index.ts';
import type {
  ProviderFormEntry,
  ProviderProxyBody,
  ProviderProxyError,
  ProviderProxyEvent,
} from '../../shared/bridge/providerProxy.ts';
import { codedError } from '../../shared/codedError.ts';
import { credentialsIn, PROVIDER_ORIGINS } from '../../shared/config/providerOrigins.ts';
import { isSavedKeyPlaceholder } from '../../shared/config/secretSlots.ts';
import { parseUrl } from '../../shared/config/urlUtils.ts';

interface TunnelNeeds {
  bridge: Pick<Bridge, 'providerProxyRequest' | 'providerProxyAbort' | 'onProviderProxyEvent'>;
  /** A key that was typed a moment ago must be in the service before a request needs it. */
  flushPendingSecretWrites(): Promise<void>;
}

/**
 * The `Response` constructor throws when one of these statuses comes with a body, even an empty
 * stream.
 */
const NULL_BODY_STATUSES = new Set([101, 103, 204, 205, 304]);

function normalizeFetchArguments(input: RequestInfo | URL, options: RequestInit) {
  const request = input instanceof Request ? input : undefined;
  const headers = new Headers(request?.headers);
  // Headers are merged by name and the options win: a `Request` with a=1 and b=2 plus options with
  // b=3 gives a=1 and b=3.
  for (const [name, value] of new Headers(options.headers)) headers.set(name, value);
  return {
    url: request?.url ?? String(input),
    method: (options.method ?? request?.method ?? 'GET').toUpperCase(),
    headers,
    body: options.body ?? request?.body,
    signal: options.signal ?? request?.signal,
  };
}

const bytesOf = async (content: Blob | Response) => new Uint8Array(await content.arrayBuffer());

async function formEntry([name, value]: [string, FormDataEntryValue]): Promise<ProviderFormEntry> {
  if (typeof value === 'string') return { name, kind: 'text', value };
  return {
    name,
    kind: 'file',
    bytes: await bytesOf(value),
    type: value.type,
    filename: value.name || 'blob',
  };
}

/** Completes `headers` with the type that a browser would have given this body. */
async function encodeProxyRequestBody(
  body: BodyInit | null | undefined,
  headers: Headers,
): Promise<ProviderProxyBody | null> {
  // A type set by the caller is kept, and a blob with an empty type suggests none.
  const suggestType = (type: string) =>
    type && !headers.has('content-type') && headers.set('content-type', type);
  if (body === null || body === undefined) return null;
  if (typeof body === 'string') return { kind: 'text', text: body };
  if (body instanceof URLSearchParams) {
    suggestType('application/x-www-form-urlencoded;charset=UTF-8');
    return { kind: 'text', text: body.toString() };
  }
  if (body instanceof FormData) {
    // A multipart type must name the boundary between the parts, and none exists yet while the
    // form travels as a list of entries.
    headers.delete('content-type');
    return { kind: 'form', entries: await Promise.all([...body].map(formEntry)) };
  }
  if (body instanceof Blob) {
    suggestType(body.type);
    return { kind: 'bytes', bytes: await bytesOf(body) };
  }
  if (body instanceof ArrayBuffer) return { kind: 'bytes', bytes: new Uint8Array(body) };
  if (ArrayBuffer.isView(body)) {
    // Sends just the part that the view covers: a `Uint16Array` of two items at byte offset 4
    // gives 4 bytes, not the whole buffer.
    return { kind: 'bytes', bytes: new Uint8Array(body.buffer, body.byteOffset, body.byteLength) };
  }
  // The stream is read to its end first, so the request leaves only once the whole body is in
  // memory.
  if (body instanceof ReadableStream) return { kind: 'bytes', bytes: await bytesOf(new Response(body)) };
  throw new TypeError('Unsupported request body for the provider proxy');
}

/**
 * Errors cross the bridge as plain fields. The name and code are put back so that callers can tell
 * an abort or a missing key from other failures.
 */
function rebuildProxyError({ name, message, code }: ProviderProxyError): Error {
  if (name === 'AbortError') return createAbortError(message || undefined);
  return Object.assign(codedError(message || 'Provider request failed', { code }), { name: name || 'Error' });
}

/** A `fetch` that the service carries out. It adds the stored key, which the page never holds. */
export class ProviderTunnel {
  readonly #needs: TunnelNeeds;
  readonly #proxiedOrigins = new Set(PROVIDER_ORIGINS.keys());
  readonly #listeners = new Map<string, (event: ProviderProxyEvent) => void>();
  #unsubscribe: (() => void) | undefined;

  constructor(needs: TunnelNeeds) {
    this.#needs = needs;
  }

  /** From now on the service adds its own credential to what goes to this origin. */
  registerProxiedOrigin(origin: string | null | undefined): void {
    if (origin) this.#proxiedOrigins.add(origin);
  }

  async fetch(input: RequestInfo | URL, options: RequestInit = {}): Promise<Response> {
    const { bridge, flushPendingSecretWrites } = this.#needs;
    const { url, method, headers, signal, ...given } = normalizeFetchArguments(input, options);
    signal?.throwIfAborted();
    await flushPendingSecretWrites();
    const sendsBody = method !== 'GET' && method !== 'HEAD';
    // May add or delete the content type in `headers`, so it has to finish before they are copied
    // into the request below.
    const body = sendsBody ? await encodeProxyRequestBody(given.body, headers) : null;
    // Checked again because the signal may have fired during the awaits above. Nothing is awaited
    // from here until `#receive` listens to the signal, so no abort is missed in between.
    signal?.throwIfAborted();

    const requestId = crypto.randomUUID();
    const direct = !this.#needsStoredKey(url, headers);
    // Before the request, since the first pieces of the answer may overtake its head.
    const answer = this.#receive(requestId, signal);
    try {
      const reply = await bridge.providerProxyRequest({
        requestId,
        url,
        method,
        headers: [...headers],
        body,
        direct,
      });
      // An abort during the call has already stopped the request and failed the stream; this makes
      // the fetch itself reject with the caller's reason.
      signal?.throwIfAborted();
      if (!reply.ok) throw rebuildProxyError(reply.error);
      if (method !== 'HEAD' && !NULL_BODY_STATUSES.has(reply.head.status))
        return new Response(answer.body, reply.head);
      // Nobody will read a body here, so the listener is dropped and the service is told to end
      // the request.
      answer.abandon();
      return new Response(null, reply.head);
    } catch (failure) {
      answer.abandon();
      throw failure;
    }
  }

  /**
   * A known origin needs the stored key whatever the headers say; elsewhere a placeholder among
   * the credentials or in the `key` parameter decides. An address that cannot be parsed counts as
   * needing none.
   */
  #needsStoredKey(address: string, headers: Headers): boolean {
    const url = parseUrl(address);
    if (!url) return false;
    const offered = [...credentialsIn(headers), url.searchParams.get('key')];
    return this.#proxiedOrigins.has(url.origin) || offered.some(isSavedKeyPlaceholder);
  }

  #receive(requestId: string, signal: AbortSignal | null | undefined) {
    const { bridge } = this.#needs;
    // Subscribes at the first request and keeps that subscription. Events for an id without a
    // listener are dropped, which silences pieces that arrive after an abort.
    this.#unsubscribe ??= bridge.onProviderProxyEvent((event) =>
      this.#listeners.get(event.requestId)?.(event),
    );
    let stream: ReadableStreamDefaultController<Uint8Array>;
    const forget = () => {
      signal?.removeEventListener('abort', onAbort);
      return this.#listeners.delete(requestId);
    };
    const abandon = () => {
      // `forget` answers true only for the first caller, so the service gets at most one abort per
      // request and none after an end or an error.
      if (forget()) bridge.providerProxyAbort(requestId).catch(() => false);
    };
    const onAbort = () => {
      abandon();
      stream.error(signal?.reason);
    };
    // `start` runs inside the constructor, so `stream` is set before any event can use it. Pieces
    // queue in the stream until they are read, which preserves those that come before the head.
    // Cancelling the body ends the request in the service.
    const body = new ReadableStream<Uint8Array>({
      start: (controller) => {
        stream = controller;
      },
      cancel: abandon,
    });
    signal?.addEventListener('abort', onAbort);
    this.#listeners.set(requestId, (event) => {
      if (event.type === 'chunk') return stream.enqueue(event.chunk);
      // Removes the abort listener too, so a signal that fires later does not touch a finished
      // stream.
      forget();
      if (event.type === 'end') stream.close();
      else stream.error(rebuildProxyError(event.error));
    });
    return { body, abandon };
  }
}
