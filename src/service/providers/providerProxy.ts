/*
 * Sends a window's request to a provider and streams the answer back. `request` has the target and
 * credential resolved, sends through the ordinary or the Tinfoil fetch, and returns the head while
 * `#relay` goes on pushing the body as events. Each running request has an AbortController, kept
 * per window under the id that the window chose; `abort` and the end of the page both work through
 * that table. Failures before the head come back as the result, later ones as an 'error' event.
 */
import { isAbortError } from '../../shared/async/abortError.ts';
import type {
  ProviderProxyError as CrossingError,
  ProviderProxyBody,
  ProviderProxyEvent,
  ProviderProxyHead,
  ProviderProxyRequestPayload,
} from '../../shared/bridge/providerProxy.ts';
import { detailsOf } from '../../shared/codedError.ts';
import { PROVIDER_ORIGINS } from '../../shared/config/providerOrigins.ts';
import type { Logger } from '../../shared/logger.ts';
import { messageOf } from '../../shared/messageOf.ts';
import type { ShellWindow } from '../../shell/index.ts';
import type { Push } from '../core/hub/hub.ts';
import { whenPageEnds } from '../core/hub/whenPageEnds.ts';
import { blobOf, type ProviderFetch } from '../core/network/proxyFetch.ts';
import { ProviderProxyError } from './providerProxyError.ts';
import { type ResolveNeeds, resolveRequest } from './resolveRequest.ts';

interface ProviderProxyNeeds extends ResolveNeeds {
  /**
   * Takes a full address, unlike the one below.
   */
  fetch: ProviderFetch;
  /** Takes a path, and sends only to an enclave that it has verified. */
  tinfoilFetch: ProviderFetch;
  push: Pick<Push, 'to'>;
  logger: Logger;
}

/**
 * The bound is inclusive: 128 characters pass, 129 are refused.
 */
const LONGEST_REQUEST_ID = 128;
/** They describe the bytes on the wire, and the window gets the decoded ones. */
const WIRE_HEADERS = new Set(['content-encoding', 'content-length']);

/**
 * Turns the bridge's plain record into something fetch can send. No body stays null, text without
 * content becomes an empty string, and an unknown kind throws, which `request` reports as a failed
 * answer.
 */
function decodeBody(body: ProviderProxyBody | null): string | Blob | FormData | null {
  if (!body) return null;
  if (body.kind === 'text') return body.text ?? '';
  if (body.kind === 'bytes') return blobOf(body.bytes);
  if (body.kind !== 'form') throw new ProviderProxyError('INVALID_BODY', 'Unsupported provider request body');
  const form = new FormData();
  // Going through FormData leaves the quoting of names and file names to the encoder. A field
  // without a value is sent empty, and a file without a name is called 'blob'.
  for (const entry of body.entries) {
    if (entry.kind !== 'file') form.append(entry.name, String(entry.value ?? ''));
    else form.append(entry.name, blobOf(entry.bytes, entry.type), entry.filename || 'blob');
  }
  return form;
}

function crossingError(error: unknown): CrossingError {
  // Node's fetch reports a network failure as a general error with the telling code, such as
  // ECONNREFUSED, on its cause. `Object` keeps the lookup from throwing when null or undefined was
  // thrown.
  const code = detailsOf(error).code ?? detailsOf(Object(error).cause).code;
  return {
    name: error instanceof Error ? error.name : 'Error',
    message: messageOf(error),
    ...(code && { code }),
  };
}

/** Carries out the windows' requests to providers, and hands each answer back piece by piece as it comes. */
export class ProviderProxy {
  readonly #needs: ProviderProxyNeeds;
  /**
   * Kept per window, so two windows may use the same id without reaching each other's requests.
   * The weak key lets a window that is gone be collected.
   */
  readonly #active = new WeakMap<ShellWindow, Map<string, AbortController>>();
  /**
   * Counts from the head's arrival to the end of the relay; a request still waiting for its head
   * is not included.
   */
  #openAnswers = 0;

  constructor(needs: ProviderProxyNeeds) {
    this.#needs = needs;
  }

  /** Whether an answer still comes in. */
  get isAsked(): boolean {
    return this.#openAnswers > 0;
  }

  /** Answers as soon as the head has arrived. A provider's refusal is an answer like any other. */
  async request(window: ShellWindow, payload: ProviderProxyRequestPayload): Promise<ProviderProxyHead> {
    const requestId = payload?.requestId;
    // Checked at run time, before anything is registered, since the id is the key for every later
    // abort and event.
    if (typeof requestId !== 'string' || requestId === '' || requestId.length > LONGEST_REQUEST_ID) {
      return { ok: false, error: { name: 'Error', message: 'Invalid request id' } };
    }
    const requests = this.#requestsOf(window);
    const controller = new AbortController();
    // Registered before sending, so that an abort also reaches a request whose head has not come
    // yet.
    requests.set(requestId, controller);
    try {
      const response = await this.#send(payload, controller.signal);
      this.#openAnswers += 1;
      // Not awaited, because the head must not wait for the body. The cleanup runs however the
      // relay ends, which keeps the count and the table right after an abort too.
      void this.#relay(window, requestId, response, controller.signal).finally(() => {
        this.#openAnswers -= 1;
        requests.delete(requestId);
      });
      const { status, statusText } = response;
      const headers = [...response.headers].filter(([name]) => !WIRE_HEADERS.has(name));
      return { ok: true, head: { status, statusText, headers } };
    } catch (failure) {
      requests.delete(requestId);
      const error = crossingError(failure);
      // A cancelled request is expected and stays out of the log, but the caller still gets it as
      // a failure.
      if (!isAbortError(failure))
        this.#needs.logger.warn('Provider proxy request failed', error, 'providers');
      return { ok: false, error };
    }
  }

  /**
   * True only while the id is registered; a finished or unknown request gives false.
   */
  abort(window: ShellWindow, requestId: string): boolean {
    const requests = this.#requestsOf(window);
    requests.get(requestId)?.abort();
    return requests.delete(requestId);
  }

  #requestsOf(window: ShellWindow): Map<string, AbortController> {
    const known = this.#active.get(window);
    if (known) return known;
    const requests = new Map<string, AbortController>();
    this.#active.set(window, requests);
    // Hooked up once, together with the window's table. Deleting entries while walking a Map's
    // keys is allowed, so `abort` may remove each one as it goes.
    whenPageEnds(window, () => {
      for (const requestId of requests.keys()) this.abort(window, requestId);
    });
    return requests;
  }

  async #send(payload: ProviderProxyRequestPayload, signal: AbortSignal): Promise<Response> {
    const { fetch, tinfoilFetch } = this.#needs;
    // Comes first, so a refused target or a lacking key ends the request before its body is
    // decoded.
    const { url, method, headers, onUnauthorized } = await resolveRequest(payload, this.#needs);
    const body = decodeBody(payload.body);
    // The form's encoder chooses the boundary.
    if (body instanceof FormData) delete headers['content-type'];
    // Fetch throws when a GET or HEAD carries a body, so one that was given is dropped.
    const request = { method, headers, signal, body: method === 'GET' || method === 'HEAD' ? null : body };
    const isTinfoil = PROVIDER_ORIGINS.get(url.origin)?.slot === 'tinfoil';
    const response = await (isTinfoil
      ? tinfoilFetch(url.pathname + url.search, request)
      : fetch(url.href, request));
    // Set only for cloud requests. The 401 itself still goes back to the window like any other
    // answer.
    if (response.status === 401) onUnauthorized?.();
    return response;
  }

  async #relay(
    window: ShellWindow,
    requestId: string,
    response: Response,
    signal: AbortSignal,
  ): Promise<void> {
    const tell = (event: ProviderProxyEvent) => {
      // After an abort the window hears nothing more about this id, neither 'end' nor the error
      // that the abort raises in the stream.
      if (!signal.aborted) this.#needs.push.to(window, 'onProviderProxyEvent', event);
    };
    try {
      // An answer without a body, such as a 204, skips the loop and sends just 'end'. Returning
      // from inside the loop cancels the stream.
      for await (const chunk of response.body ?? []) {
        if (signal.aborted) return;
        tell({ type: 'chunk', requestId, chunk });
      }
      tell({ type: 'end', requestId });
    } catch (failure) {
      // The head has already been returned, so an event is the only way left to report a body that
      // broke off.
      tell({ type: 'error', requestId, error: crossingError(failure) });
    }
  }
}
