/*
 * Drives `ProviderTunnel` through a fake bridge that records what is sent and lets a test push the
 * service's events by hand. `tunnelTo` builds both and returns the controls; `events` holds the
 * order of key writes, requests and aborts, and `sent` the payloads. A test starts a fetch first,
 * because `chunk`, `end` and `fail` address the request that was sent last.
 */
import { expect, it } from 'vitest';
import type {
  ProviderProxyEvent,
  ProviderProxyHead,
  ProviderProxyRequestPayload,
} from '../../shared/bridge/providerProxy.ts';
import { savedKeyPlaceholder } from '../../shared/config/secretSlots.ts';
import { ProviderTunnel } from './providerTunnel.ts';

const OWN = 'https://models.example.org/v1';
const head = (status = 200): ProviderProxyHead => ({
  ok: true,
  head: { status, statusText: '', headers: [] },
});

/** `early` is what the service pushes before its answer has arrived. */
function tunnelTo(answer = head(), early: string[] = []) {
  const events: string[] = [];
  const sent: ProviderProxyRequestPayload[] = [];
  let listener: (event: ProviderProxyEvent) => void;
  const requestId = () => sent.at(-1)?.requestId ?? '';
  const chunk = (text: string) =>
    listener({ type: 'chunk', requestId: requestId(), chunk: new TextEncoder().encode(text) });
  const tunnel = new ProviderTunnel({
    flushPendingSecretWrites: async () => void events.push('keys written'),
    bridge: {
      providerProxyRequest: async (payload) => {
        // The payload is recorded before the early pieces go out, since `chunk` reads the request
        // id from it. They still reach the tunnel before the head is returned.
        events.push('sent');
        sent.push(payload);
        early.forEach(chunk);
        return answer;
      },
      // `push` returns the new length, so this records the abort and answers true in one
      // expression.
      providerProxyAbort: async () => events.push('aborted') > 0,
      onProviderProxyEvent: (given) => {
        listener = given;
        return () => undefined;
      },
    },
  });
  const end = () => listener({ type: 'end', requestId: requestId() });
  const fail = () =>
    listener({ type: 'error', requestId: requestId(), error: { name: 'TypeError', message: 'terminated' } });
  return { tunnel, events, sent, chunk, end, fail };
}

it('keeps the pieces that overtake the head, and sends only after a typed key is stored', async () => {
  const { tunnel, events, chunk, end } = tunnelTo(head(), ['one ', 'two ']);
  // Two pieces were pushed before this resolves, the third comes after it. The text has to contain
  // all of them in order.
  const response = await tunnel.fetch(OWN);
  chunk('three');
  end();
  expect([await response.text(), events]).toEqual(['one two three', ['keys written', 'sent']]);
});

// `direct` is false for a built-in provider's origin, for a placeholder in a header or in the
// `key` parameter, and for the origin registered below. Only the key typed for an unregistered
// origin goes direct.
it.each<[string, HeadersInit, boolean]>([
  ['https://api.anthropic.com/v1/messages', {}, false],
  [OWN, { 'API-Key': savedKeyPlaceholder('cleanup-custom') }, false],
  [`${OWN}?key=${savedKeyPlaceholder('gemini')}`, {}, false],
  ['https://cloud.example.org/chat', {}, false],
  [OWN, { authorization: 'Bearer typed' }, true],
])('asks for a stored key for %s with %j, or goes direct: %s', async (url, headers, direct) => {
  const { tunnel, sent } = tunnelTo();
  tunnel.registerProxiedOrigin('https://cloud.example.org');
  await tunnel.fetch(url, { headers });
  expect(sent).toMatchObject([{ direct }]);
});

it('fails a body that is cut, rather than ending it', async () => {
  const { tunnel, fail } = tunnelTo(head(), ['half']);
  const response = await tunnel.fetch(OWN);
  // The fetch has already resolved with its head, so the error can surface only while the body is
  // read.
  fail();
  await expect(response.text()).rejects.toThrow('terminated');
});

it("raises the service's refusal with its code", async () => {
  const error = { name: 'ProviderProxyError', message: 'No API key saved for groq', code: 'API_KEY_MISSING' };
  await expect(tunnelTo({ ok: false, error }).tunnel.fetch(OWN)).rejects.toMatchObject(error);
});

it('ends the request in the service when the caller gives up, and hears no more of it', async () => {
  const { tunnel, events, chunk } = tunnelTo();
  const caller = new AbortController();
  const response = await tunnel.fetch(OWN, { signal: caller.signal });
  caller.abort(new Error('enough'));
  chunk('late');
  await expect(response.text()).rejects.toThrow('enough');
  // A signal that is already aborted stops the second fetch before the key write, so `events`
  // below has no second round.
  await expect(tunnel.fetch(OWN, { signal: caller.signal })).rejects.toThrow('enough');
  // "aborted" appears once, and the late piece neither revives the body nor raises an error.
  expect(events).toEqual(['keys written', 'sent', 'aborted']);
});

it('carries a form without the type that the caller gave it', async () => {
  // Status 204 allows no body, so the answer needs no end event here.
  const { tunnel, sent } = tunnelTo(head(204));
  const body = new FormData();
  body.append('file', new File([new Uint8Array([7])], 'a.wav', { type: 'audio/wav' }));
  body.append('model', 'small');
  // The lower-case method arrives as POST, and the `text/plain` header is gone because the body is
  // a form.
  await tunnel.fetch(OWN, { method: 'post', body, headers: { 'content-type': 'text/plain' } });
  const entries = [
    { name: 'file', kind: 'file', bytes: new Uint8Array([7]), type: 'audio/wav', filename: 'a.wav' },
    { name: 'model', kind: 'text', value: 'small' },
  ];
  expect(sent).toMatchObject([{ method: 'POST', headers: [], body: { kind: 'form', entries } }]);
});
