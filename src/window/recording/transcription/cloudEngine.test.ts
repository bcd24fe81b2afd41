/*
 * Checks the cloud engine from outside: what it sends for given settings, how it reads the answers
 * and which code a failure carries. `engineWith` joins the real language rules to faked edges:
 * `fetch` for uploads, one mock for both proxied services and one for local Whisper. Refinement is
 * faked as the suffix ', refined', so a test can tell the processed text from the raw one.
 */
import { expect, it, vi } from 'vitest';
import { savedKeyPlaceholder } from '../../../shared/config/secretSlots.ts';
import { silentLogger as logger } from '../../../shared/logger.ts';
import { getSettings as defaults, type SettingsFields } from '../../settings/index.ts';
import * as rules from '../../text/index.ts';
import { DictationLanguage } from '../engine/dictationLanguage.ts';
import { aDictation } from '../testing/aDictation.ts';
import { type CloudEngineNeeds, createCloudEngine } from './cloudEngine.ts';

/**
 * The two seconds matter to the last test, which expects the time limit that belongs to this
 * length.
 */
const recording = {
  audio: new Blob(['sound'], { type: 'audio/webm' }),
  durationSeconds: 2,
  analyticsOccurredAt: '2026-03-05T14:07:09.123Z',
  routeKind: null,
};
const EVENTS = { headers: { 'content-type': 'text/event-stream' } };

function engineWith(
  changes: Partial<SettingsFields>,
  reply: () => Response | Promise<Response> = () => Response.json({ text: 'heard' }),
) {
  // `changes` comes last and wins. The region in 'de-AT' and the brackets and space in '<Big
  // Name>' are there to show what is done to them on the way: the language goes out as 'de', and
  // the dictionary takes a different form from one provider to the next.
  const settings: SettingsFields = {
    ...defaults(),
    transcriptionMode: 'providers',
    allowLocalFallback: false,
    preferredLanguage: 'de-AT',
    customDictionary: ['Orvane', '<Big Name>'],
    openaiApiKey: savedKeyPlaceholder('openai'),
    mistralApiKey: savedKeyPlaceholder('mistral'),
    xaiApiKey: savedKeyPlaceholder('xai'),
    ...changes,
  };
  const getSettings = () => settings;
  // `reply` runs for each request, because the body of a Response can be read only once.
  const fetch = vi.fn(async (_url: RequestInfo | URL, _request?: RequestInit) => reply());
  // Mistral and xAI share this mock, so its call count covers both.
  const service = vi.fn(async (_request: object) => ({ text: 'heard' }));
  const local = vi.fn(async (): Promise<object> => ({ success: true, text: 'heard here' }));
  const bridge = {
    getSecretKeyStatus: async () => ({}),
    transcribeLocalWhisper: local,
    proxyMistralTranscription: service,
    proxyXaiTranscription: service,
  } as unknown as CloudEngineNeeds['bridge'];
  const engine = createCloudEngine({
    bridge,
    fetch,
    languageOf: (dictation) =>
      new DictationLanguage({
        dictation,
        getSettings,
        rules,
        processTranscriptionCore: async (text) => `${text}, refined`,
      }),
    getSettings,
    logger,
    reasoning: { isReasoningAvailable: async () => true },
  });
  return {
    fetch,
    service,
    local,
    // The default is made per call, so one test can transcribe several times with a fresh
    // dictation each time.
    transcribe: (dictation = aDictation()) => engine(recording, dictation),
  };
}

// Each row gives settings, the form fields, the headers and the source. The first sends the
// dictionary as keywords without brackets, the second as a prompt with them. The second also names
// Mistral, which must not matter in self-hosted mode. The third has an empty dictionary and sends
// its key as `api-key` instead of a bearer token.
it.each<[Partial<SettingsFields>, string, object, string]>([
  [
    { cloudTranscriptionProvider: 'openai', cloudTranscriptionModel: 'gpt-transcribe' },
    'model=gpt-transcribe languages[]=de keywords[]=Orvane keywords[]=Big Name stream=true',
    { authorization: `Bearer ${savedKeyPlaceholder('openai')}` },
    'openai-reasoned',
  ],
  [
    {
      transcriptionMode: 'self-hosted',
      remoteTranscriptionUrl: 'http://nas.local',
      remoteTranscriptionModel: 'own',
      cloudTranscriptionProvider: 'mistral',
    },
    'model=own language=de prompt=Orvane, <Big Name>',
    {},
    'self-hosted-reasoned',
  ],
  [
    {
      cloudTranscriptionProvider: 'custom',
      cloudTranscriptionModel: 'deployment',
      cloudTranscriptionBaseUrl: 'https://acme.openai.azure.com',
      customTranscriptionApiKey: savedKeyPlaceholder('custom-transcription'),
      customDictionary: [],
    },
    'model=deployment language=de',
    { 'api-key': savedKeyPlaceholder('custom-transcription') },
    'custom-reasoned',
  ],
])('uploads with %j', async (settings, fields, headers, source) => {
  const { transcribe, fetch } = engineWith(settings);
  expect(await transcribe()).toMatchObject({
    text: 'heard, refined',
    rawText: 'heard',
    source,
  });
  const request = fetch.mock.calls[0]?.[1] ?? {};
  // The first field is left out of the comparison. Joining the rest checks their order as well as
  // their values.
  const sent = [...(request.body as FormData)].slice(1).map(([name, value]) => `${name}=${value}`);
  expect([sent.join(' '), request.headers]).toEqual([fields, headers]);
});

// Mistral gets single words, so '<Big Name>' is split in two, while xAI keeps the phrase whole.
it.each([
  ['mistral', { contextBias: ['Orvane', '<Big', 'Name>'] }],
  ['xai', { keyterms: ['Orvane', '<Big Name>'] }],
])(
  'hands the dictionary to %s in its own form, and hears what may be an echo of it without',
  async (provider, bias) => {
    const { transcribe, service } = engineWith({ cloudTranscriptionProvider: provider });
    expect(await transcribe()).toMatchObject({ source: `${provider}-reasoned` });
    expect(service.mock.calls).toMatchObject([[{ language: 'de', ...bias }]]);
    // This text is made of dictionary words alone, so it may be an echo of the hints and is asked
    // for again without them. That makes three calls: one from the first transcription and two
    // from this one. The last carries an empty list.
    service.mockResolvedValue({ text: 'Orvane, Big Name' });
    expect(await transcribe()).toMatchObject({ rawText: 'Orvane, Big Name' });
    const hints = Object.keys(bias).map((name) => Object(service.mock.lastCall?.[0])[name]);
    expect([service.mock.calls.length, hints]).toEqual([3, [[]]]);
  },
);

/**
 * A comment line and an event that ends in CRLF, so both line endings occur in one stream.
 */
const DELTA = ': ping\ndata: {"type":"transcript.text.delta","delta":"Half of"}\r\n\r\n';

it('reads the whole text from the last event', async () => {
  // Three oddities at once: a line of broken JSON that has to be passed over, `data:` without a
  // space after it, and a last event without a line end.
  const events = `${DELTA}data: {broken\ndata:{"type":"transcript.text.done","text":"Half of it"}`;
  const { transcribe } = engineWith({}, () => new Response(events, EVENTS));
  expect(await transcribe()).toMatchObject({ rawText: 'Half of it' });
});

// Neither stream has a `done` event. The first just ends, the second reports an error, whose own
// message must come through.
it.each([
  [DELTA, 'broke off'],
  [`${DELTA}data: {"type":"error","error":{"message":"Overloaded"}}\n`, 'Overloaded'],
])('takes no half of a text for the whole: %j', async (events, message) => {
  const { transcribe } = engineWith({}, () => new Response(events, EVENTS));
  await expect(transcribe()).rejects.toMatchObject({
    message: expect.stringContaining(message),
    code: 'SERVER_ERROR',
  });
});

// The first and the last come with status 200, so the status alone cannot show that this was no
// answer from the provider.
it.each([
  ["a hotel's page", () => new Response('<html>Sign in</html>')],
  ['a way to it', () => new Response('', { status: 302 })],
  ['half an answer', () => new Response('{"text":"Half a')],
])('blames the network for %s', async (_answer, respond) => {
  const { transcribe } = engineWith({}, respond);
  await expect(transcribe()).rejects.toMatchObject({ code: 'NETWORK_ERROR' });
});

// Deepgram has a key here but takes no recording, and `engineWith` passes no `hearLive`. Groq
// lacks a key, and the custom provider lacks a usable address. All three must fail before any
// request.
it.each<[Partial<SettingsFields>, string]>([
  [
    { cloudTranscriptionProvider: 'deepgram', deepgramApiKey: savedKeyPlaceholder('deepgram') },
    'STREAMING_ONLY_PROVIDER',
  ],
  [{ cloudTranscriptionProvider: 'groq' }, 'API_KEY_MISSING'],
  [{ cloudTranscriptionProvider: 'custom' }, 'CUSTOM_ENDPOINT_INVALID'],
])('sends nothing anywhere with %j', async (settings, code) => {
  const { transcribe, fetch } = engineWith(settings);
  await expect(transcribe()).rejects.toMatchObject({ code });
  expect(fetch).not.toHaveBeenCalled();
});

it('has local Whisper step in where that is allowed, but not after a cancel', async () => {
  const { transcribe, local } = engineWith(
    { allowLocalFallback: true },
    () => new Response('down', { status: 503 }),
  );
  expect(await transcribe()).toMatchObject({ text: 'heard here, refined', source: 'local-fallback' });
  local.mockRejectedValue(new Error('no model'));
  // The message joins both failures, while the code stays that of the cloud.
  await expect(transcribe()).rejects.toMatchObject({
    message: 'OpenAI API failed: API Error: 503 down. Local fallback also failed: no model',
    code: 'SERVER_ERROR',
  });
  const cancelled = aDictation();
  cancelled.cancel();
  await expect(transcribe(cancelled)).rejects.toMatchObject({ name: 'AbortError' });
  // One call that succeeded and one that failed. The cancelled dictation must not add a third.
  expect(local).toHaveBeenCalledTimes(2);
});

it('gives up on a server that took the recording and never answers', async () => {
  vi.useFakeTimers();
  const { transcribe, fetch } = engineWith({}, () => new Promise(() => undefined));
  // The expectation is attached before the clock moves; otherwise the rejection would come while
  // nobody handles it.
  const failure = expect(transcribe()).rejects.toMatchObject({ code: 'NETWORK_ERROR' });
  // The limit lies between the two steps: the request still runs after 119,000 ms and is given up
  // by 120,001 ms.
  await vi.advanceTimersByTimeAsync(119_000);
  expect(fetch.mock.calls[0]?.[1]?.signal?.aborted).toBe(false);
  await vi.advanceTimersByTimeAsync(1001);
  await failure;
  // Giving up must also abort the request, not merely stop waiting for it.
  expect(fetch.mock.calls[0]?.[1]?.signal?.aborted).toBe(true);
  vi.useRealTimers();
});
