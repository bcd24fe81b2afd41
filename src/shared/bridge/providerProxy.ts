import { push, request } from './member.ts';

export type ProviderFormEntry =
  | { name: string; kind: 'text'; value: string }
  | { name: string; kind: 'file'; bytes: Uint8Array; type: string; filename?: string };

export type ProviderProxyBody =
  | { kind: 'text'; text: string }
  | { kind: 'bytes'; bytes: Uint8Array }
  | { kind: 'form'; entries: ProviderFormEntry[] };

export type HeaderList = Array<[name: string, value: string]>;

/** One request to a provider that the service completes with the stored key. */
export interface ProviderProxyRequestPayload {
  /** Chosen by the window; names the events of the answer and the abort. */
  requestId: string;
  url: string;
  method: string;
  headers: HeaderList;
  body: ProviderProxyBody | null;
  /** For a server that takes no stored key: sent as it is, since a page has no network of its own. */
  direct?: boolean;
}

export interface ProviderProxyError {
  /** "AbortError" for an aborted request. */
  name: string;
  message: string;
  code?: string;
}

export type ProviderProxyHead =
  | { ok: true; head: { status: number; statusText: string; headers: HeaderList } }
  | { ok: false; error: ProviderProxyError };

/** The body of the answer, in order. No "end" follows an "error". */
export type ProviderProxyEvent =
  | { type: 'chunk'; requestId: string; chunk: Uint8Array }
  | { type: 'end'; requestId: string }
  | { type: 'error'; requestId: string; error: ProviderProxyError };

export const providerProxyMembers = {
  providerProxyRequest: request<(payload: ProviderProxyRequestPayload) => ProviderProxyHead>({
    channel: 'provider-proxy:request',
  }),
  /** Whether a running request was found. */
  providerProxyAbort: request<(requestId: string) => boolean>({ channel: 'provider-proxy:abort' }),
  onProviderProxyEvent: push<ProviderProxyEvent>({ channel: 'provider-proxy:event' }),
};
