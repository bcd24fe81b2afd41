/*
 * Drives the provider proxy through the channel a window would use, against a local provider
 * server that records what reaches it. Each `start` builds a service with saved keys and a fake
 * window; `ask` sends one request and resolves with the head, while the body shows up later among
 * the pushed events. The tests therefore look at two sides: what the window was told, and what the
 * server received. They cover the choice of key, refusals that must send nothing, redirects,
 * hidden keys, forms, cancellation and the cloud's device token.
 */
import { expect, it, vi } from 'vitest';
import { AZURE_HOST, CUSTOM_HOST, KEYS } from '../../../tests/servers/providers/accounts.ts';
import { formOf } from '../../../tests/servers/providers/routes.ts';
import { deferred } from '../../shared/async/deferred.ts';
import type {
  ProviderProxyEvent,
  ProviderProxyHead,
  ProviderProxyRequestPayload,
} from '../../shared/bridge/providerProxy.ts';
import { type SecretSlot, savedKeyPlaceholder } from '../../shared/config/secretSlots.ts';
import type { ProvidersNeeds } from './createProviders.ts';
import { fakeWindow, startProvidersWithKeys, withProviderServer } from './testing/providersTestBed.ts';

/**
 * A function rather than the server itself, since the server exists only once the file's
 * `beforeAll` has run.
 */
const server = withProviderServer();
/**
 * How a window refers to a saved key: the header carries a placeholder with the slot's name, never
 * the key.
 */
const naming = (slot: SecretSlot): Array<[string, string]> => [
  ['Authorization', `Bearer ${savedKeyPlaceholder(slot)}`],
];
const OPENAI = 'https://api.openai.com/v1/models';

async function start(needs: Partial<ProvidersNeeds> = {}) {
  const bed = await startProvidersWithKeys(needs);
  const window = fakeWindow();
  // Reads the pushed list anew at each call, so that a poll sees events that came after the
  // request was answered.
  const events = () => bed.pushed.map(([, event]) => event as ProviderProxyEvent);
  // `more` is spread last, so a test can replace any default, including the request id 'one' that
  // the abort test relies on.
  const ask = (url: string, more: Partial<ProviderProxyRequestPayload> = {}) => {
    const payload = { requestId: 'one', url, method: 'GET', headers: [], body: null, ...more };
    return bed.callFrom(window, 'providerProxyRequest', payload) as Promise<ProviderProxyHead>;
  };
  // Valid only after a head was answered. It waits for the 'end' event, so a body that breaks off
  // with 'error' fails the test instead of giving half a text.
  const text = async () => {
    await expect.poll(() => events().at(-1)?.type).toBe('end');
    return Buffer.concat(
      events().flatMap((event) => (event.type === 'chunk' ? [event.chunk] : [])),
    ).toString();
  };
  return { ...bed, window, ask, events, text };
}

// The address decides, not the name in the header: the first row names the anthropic slot at
// OpenAI's origin and still gets OpenAI's key. The custom and Azure hosts need the placeholder,
// and differ in the header that carries the same key.
it.each([
  [OPENAI, naming('anthropic'), { authorization: `Bearer ${KEYS.openai}` }],
  [
    'https://api.anthropic.com/v1/models',
    [],
    { 'x-api-key': KEYS.anthropic, 'anthropic-version': '2023-06-01' },
  ],
  [
    `https://generativelanguage.googleapis.com/v1beta/models?key=${savedKeyPlaceholder('gemini')}`,
    [],
    { 'x-goog-api-key': KEYS.gemini },
  ],
  ['https://inference.tinfoil.sh/v1/models', [], { authorization: `Bearer ${KEYS.tinfoil}` }],
  [
    `https://${CUSTOM_HOST}/v1/models`,
    naming('custom-transcription'),
    { authorization: `Bearer ${KEYS['custom-transcription']}` },
  ],
  [
    `https://${AZURE_HOST}/v1/models`,
    naming('custom-transcription'),
    { 'api-key': KEYS['custom-transcription'] },
  ],
])('gives %s its own key and nothing of what the window offered', async (url, headers, credentials) => {
  const { ask } = await start();
  // Every row also offers a cookie and an internal header, which must not arrive at a provider.
  const offered: Array<[string, string]> = [['cookie', 'a=b'], ['x-orvane-purpose', 'cleanup'], ...headers];
  expect(await ask(url, { headers: offered })).toMatchObject({ ok: true, head: { status: 200 } });
  const [request] = server().requests;
  // Narrows the comparison to names that could carry a credential or internal data. Ordinary
  // headers such as accept stay out of it, while one unexpected match makes the equality below
  // fail.
  const sensitive = [...(request?.headers ?? [])].filter(([name]) =>
    /auth|key|cookie|orvane|anthropic/.test(name),
  );
  // The empty query proves for the Gemini row that the `key` parameter was taken out and its key
  // moved to a header.
  expect({ query: request?.url.search, ...Object.fromEntries(sensitive) }).toEqual({
    query: '',
    ...credentials,
  });
});

// The last column is the expected code. An id of 129 characters is one too long, and that refusal
// carries no code, hence undefined. The cleanup-custom row gets as far as choosing a slot and
// fails only because no key is found for it.
it.each<[string, Partial<ProviderProxyRequestPayload>, string | undefined]>([
  [`https://${CUSTOM_HOST}/v1`, { headers: naming('openai') }, 'ORIGIN_NOT_ALLOWED'],
  [`http://${CUSTOM_HOST}/v1`, { direct: true }, 'ORIGIN_NOT_ALLOWED'],
  [`https://${CUSTOM_HOST}/v1`, { headers: naming('cleanup-custom') }, 'API_KEY_MISSING'],
  ['https://me:pw@api.openai.com/v1', {}, 'INVALID_URL'],
  ['file:///etc/passwd', { direct: true }, 'INVALID_URL'],
  [OPENAI, { method: 'CONNECT' }, 'INVALID_METHOD'],
  [OPENAI, { requestId: 'x'.repeat(129) }, undefined],
])('refuses %s with %j', async (url, more, code) => {
  const answer = await (await start()).ask(url, more);
  // A success would put `true` in place of the code and so match no row. The empty list shows that
  // the refusal came before anything was sent.
  expect({ code: answer.ok || answer.error.code, sent: server().requests }).toEqual({ code, sent: [] });
});

// The same header is offered twice. At the key's own host it turns into the key; elsewhere the
// placeholder itself has to go too, so the second request arrives with no authorization at all.
it("asks another server than a custom key's own without any key", async () => {
  const { ask } = await start();
  const headers = naming('custom-transcription');
  await ask(`https://${CUSTOM_HOST}/v1/models`, { headers });
  expect(await ask(`${server().localUrl}/v1/models`, { headers })).toMatchObject({ head: { status: 200 } });
  expect(server().requests.map((request) => request.headers.get('authorization'))).toEqual([
    `Bearer ${KEYS['custom-transcription']}`,
    null,
  ]);
});

// A 401 from the provider is still a head, not a failure of the proxy, and here it shows that the
// request arrived without a usable key.
it('adds no stored key to a direct request, even at a provider', async () => {
  const answer = await (await start()).ask(OPENAI, { direct: true });
  expect(answer).toMatchObject({ head: { status: 401 } });
});

// /first leads to /second on the same origin and is followed. /second points to another host, so
// its 307 goes back to the caller, and the server sees two requests, not three.
it('follows a redirect within the origin, and answers any other as it came', async () => {
  const { ask } = await start();
  const redirect = (location: string) => () => new Response(null, { status: 307, headers: { location } });
  server().answerNext(/first/, redirect('/second'));
  server().answerNext(/second/, redirect(`https://${CUSTOM_HOST}/v1/models`));
  expect(await ask('https://api.anthropic.com/first')).toMatchObject({ head: { status: 307 } });
  expect(server().requests.map(({ url }) => url.pathname)).toEqual(['/first', '/second']);
});

// The two keys fail in different places. The plain one is sent and refused by the provider, so the
// answer's body is searched; a line break is not valid in a header value, so the other can fail
// without any answer, and then the error message is searched.
it.each(['a-wrong-key-123', 'a-wrong\nkey-123'])('lets no failure repeat the key %j', async (key) => {
  const { ask, call, text } = await start();
  await call('saveOpenAIKey', key);
  const answer = await ask(OPENAI);
  const told = answer.ok ? await text() : answer.error.message;
  // Both keys end in 'key-123', so a replacement that stopped at the line break would be noticed.
  // '[key]' proves that the text did mention the key and was rewritten.
  expect([told.includes('[key]'), told.includes('key-123')]).toEqual([true, false]);
});

it('builds a form anew, and a file name cannot break out of it', async () => {
  const { ask } = await start();
  // Written out raw, the quote and line break would close this part's header and start a second
  // field called "model".
  const filename = 'a"\r\nContent-Disposition: form-data; name="model".wav';
  const entries = [
    { name: 'file', kind: 'file', bytes: new Uint8Array([1, 2]), type: 'audio/wav', filename },
  ] as const;
  // The offered text/plain must give way to a multipart type with its boundary, or the server
  // could not read the form back.
  await ask(`${server().localUrl}/v1/audio/transcriptions`, {
    method: 'POST',
    direct: true,
    headers: [['content-type', 'text/plain']],
    body: { kind: 'form', entries: [...entries] },
  });
  const forms = await Promise.all(server().requests.map(formOf));
  expect(forms.map((form) => [...form.keys()])).toEqual([['file']]);
});

it.each(['abort', 'document-start', 'page-gone', 'closed'] as const)(
  'hands pieces on as they come, and ends the request at %s',
  async (end) => {
    const { ask, events, window, callFrom } = await start();
    const cancelled = deferred<unknown>();
    // Delivers one piece and never closes, so the request stays open until someone cancels it;
    // `cancel` then reports that the end reached the server's side.
    const body = new ReadableStream({
      start: (stream) => stream.enqueue(Buffer.from('first')),
      cancel: cancelled.resolve,
    });
    server().answerNext(/models/, () => new Response(body));
    await ask(OPENAI);
    // Waits for the first piece, so that each ending strikes while the body is being relayed.
    await expect.poll(events).toHaveLength(1);
    if (end === 'abort') callFrom(window, 'providerProxyAbort', 'one');
    else if (end === 'page-gone') window.emit(end, 'crashed', 1);
    else window.emit(end);
    await cancelled.promise;
    // One event in all means that neither 'end' nor 'error' followed the cancellation. The second
    // abort answers false because the id is already forgotten.
    expect([events().length, callFrom(window, 'providerProxyAbort', 'one')]).toEqual([1, false]);
  },
);

it('lends the device token for chat completions only, and signs out when it is refused', async () => {
  const chatUrl = `https://${CUSTOM_HOST}/v1/chat/completions`;
  // The cloud shares its origin with the custom host here, so only method, path and query can tell
  // its one permitted request from the rest.
  const orvaneCloud = { chatUrl: () => chatUrl, deviceToken: () => 'device', onUnauthorized: vi.fn() };
  const { ask } = await start({ orvaneCloud });
  const post = { method: 'POST', headers: [['x-orvane-purpose', 'chat']] as Array<[string, string]> };
  // Each of these differs from the permitted request in one respect or more: the method, an added
  // query, or another path.
  for (const refused of [
    ask(chatUrl),
    ask(`${chatUrl}?a`, post),
    ask(`https://${CUSTOM_HOST}/v1/account`, post),
  ]) {
    expect(await refused).toMatchObject({ error: { code: 'ORIGIN_NOT_ALLOWED' } });
  }
  expect(await ask(chatUrl, post)).toMatchObject({ head: { status: 401 } });
  // A single entry shows that the three refused requests never left. Unlike at a provider, the
  // internal purpose header does arrive here.
  expect(
    server().requests.map(({ headers }) => [headers.get('authorization'), headers.get('x-orvane-purpose')]),
  ).toEqual([['Bearer device', 'chat']]);
  expect(orvaneCloud.onUnauthorized.mock.calls).toEqual([['device']]);
});
