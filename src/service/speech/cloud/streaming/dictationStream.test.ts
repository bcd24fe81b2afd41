import { afterEach, expect, it, vi } from 'vitest';
import { withProviderServer } from '../../../providers/testing/providersTestBed.ts';
import { speechOf, startCloudSpeech } from '../testing/cloudSpeechTestBed.ts';

const server = withProviderServer();
afterEach(() => vi.useRealTimers());
/** Sockets go on by themselves; only the service's own waiting is in the test's hand. */
const holdTheClock = () =>
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'Date'] });

const FRAME = speechOf(1600);
const HEARD = 'Hello from the cloud.';
const OPEN = 1;
const FAMILIES = [
  ['dictationRealtime', 'openai-realtime'],
  ['dictationRealtime', 'tinfoil-realtime'],
  ['assemblyAiStreaming', 'assemblyai'],
  ['deepgramStreaming', 'deepgram'],
  ['geminiStreaming', 'gemini'],
  ['cortiStreaming', 'corti'],
] as const;

const openHosts = () =>
  server()
    .sessions.filter(({ socket }) => socket.readyState === OPEN)
    .map(({ url }) => url.hostname);

it.each(FAMILIES)(
  '%s takes a dictation to %s, cold and then over the session that stood by',
  async (family, provider) => {
    const { call, pushed } = await startCloudSpeech();
    const options = { provider, sampleRate: 16_000, keyterms: ['Orvane'] };
    for (const usedWarmConnection of [false, true]) {
      pushed.length = 0;
      if (usedWarmConnection)
        await Promise.all([call(`${family}Warmup`, options), call(`${family}Warmup`, options)]);
      expect(await call(`${family}Start`, options)).toEqual({ success: true, usedWarmConnection });
      void call(`${family}Send`, FRAME);
      expect(await call(`${family}Warmup`, { ...options, language: 'de', model: 'other' })).toMatchObject({
        alreadyWarm: true,
      });
      expect(await call(`${family}Stop`)).toMatchObject({ success: true, text: HEARD });
      const told = (what: RegExp) =>
        pushed.filter(([name]) => what.test(String(name))).map(([, text]) => text);
      expect([told(/Partial/)[0], told(/Final/), told(/Error/)]).toEqual(['Hello', [HEARD], []]);
    }
    expect(server().sessions).toHaveLength(2);
    await expect.poll(openHosts).toEqual([]);
  },
);

it.each([
  [
    'dictationRealtime',
    { provider: 'openai-realtime' },
    { provider: 'tinfoil-realtime' },
    'inference.tinfoil.sh',
  ],
  ['cortiStreaming', { environment: 'us' }, { environment: 'eu' }, 'api.eu.corti.app'],
  ['geminiStreaming', { language: 'en' }, { language: 'de' }, 'generativelanguage.googleapis.com'],
  ['deepgramStreaming', { keyterms: [] }, { keyterms: ['new'] }, 'api.deepgram.com'],
  ['assemblyAiStreaming', {}, { forceNew: true }, 'streaming.assemblyai.com'],
])(
  '%s gives no dictation to a session opened with %j when it wants %j',
  async (family, before, now, host) => {
    const { call } = await startCloudSpeech();
    await call(`${family}Warmup`, before);
    expect(await call(`${family}Start`, now)).toEqual({ success: true, usedWarmConnection: false });
    await expect.poll(openHosts).toEqual([host]);
  },
);

it('ends a session with its page, so that the next page gets none of its words', async () => {
  const { call, window } = await startCloudSpeech();
  await call('dictationRealtimeStart', {});
  await call('dictationRealtimeSend', FRAME);
  window.emit('document-start');
  await expect.poll(openHosts).toEqual([]);
  await call('dictationRealtimeStart', {});
  expect(await call('dictationRealtimeStop')).toMatchObject({ text: '' });
});

it('leaves nothing open when the stop comes while the session is still being made', async () => {
  const { call } = await startCloudSpeech();
  server().serveNext(() => undefined);
  const starting = call('geminiStreamingStart', {});
  expect(await call('geminiStreamingStart', {})).toEqual({ success: false, error: 'Operation in progress' });
  await expect.poll(openHosts).toHaveLength(1);
  await call('geminiStreamingStop');
  expect(await starting).toMatchObject({ success: false });
  await expect.poll(openHosts).toEqual([]);
});

it.each([
  ['dictationRealtime', 'saveOpenAIKey', 'wrong-key-1234', { error: expect.stringContaining('401') }],
  ['geminiStreaming', 'saveGeminiKey', 'wrong-key-1234', { code: 'INVALID_KEY' }],
  [
    'assemblyAiStreaming',
    'saveAssemblyAIKey',
    'wrong-key-1234',
    { error: 'AssemblyAI token request failed: 401' },
  ],
  [
    'cortiStreaming',
    'saveCortiClientSecret',
    'wrong-key-1234',
    { error: expect.stringContaining('secret [key]') },
  ],
  ['cortiStreaming', 'saveCortiClientSecret', '', { code: 'NO_API' }],
  [
    'deepgramStreaming',
    'saveDeepgramKey',
    '',
    { error: 'No Deepgram API key configured. Add your key in Settings.' },
  ],
])('%s says once why it cannot start after %s(%j)', async (family, save, key, failure) => {
  const { call, pushed } = await startCloudSpeech();
  await call(save, key);
  expect([await call(`${family}Start`, {}), pushed]).toMatchObject([{ success: false, ...failure }, []]);
});

it("names the network's fault, and refuses a provider of another family", async () => {
  const { call } = await startCloudSpeech();
  server().answerNext(/token/, () => 'cut');
  expect(await call('assemblyAiStreamingStart', {})).toMatchObject({
    code: 'NETWORK_ERROR',
    messageKey: 'streaming.errors.cloudUnreachable.refused',
  });
  expect(await call('dictationRealtimeStart', { provider: 'deepgram-realtime' })).toEqual({
    success: false,
    error: 'Unsupported realtime token provider: deepgram-realtime',
  });
});

it('shows the partial text in the pill where asked to, and tells of a lost connection with the text so far', async () => {
  const { call, pushed } = await startCloudSpeech();
  await call('dictationRealtimeStart', { provider: 'tinfoil-realtime', preview: true });
  await call('dictationRealtimeSend', FRAME);
  await expect.poll(() => pushed).toContainEqual(['preview', 'Hello']);
  pushed.length = 0;
  server().sessions[0]?.socket.close(1011);
  await expect
    .poll(() => pushed)
    .toEqual([
      ['onDictationRealtimeFinal', 'Hello'],
      ['onDictationRealtimeSessionEnd', { text: 'Hello' }],
      ['no preview'],
      [
        'onDictationRealtimeError',
        'Connection lost (code: 1011)',
        expect.objectContaining({ code: 'NETWORK_ERROR' }),
      ],
      ['no preview'],
    ]);
});

it('closes a realtime session that nobody takes within five minutes, but not one that a start has joined', async () => {
  const { call } = await startCloudSpeech();
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  await Promise.all([call('dictationRealtimeWarmup', {}), call('dictationRealtimeStart', {})]);
  vi.advanceTimersByTime(300_000);
  await call('dictationRealtimeSend', FRAME);
  expect(await call('dictationRealtimeStop')).toMatchObject({ text: HEARD });
  await call('dictationRealtimeWarmup', {});
  await call('assemblyAiStreamingWarmup', {});
  vi.advanceTimersByTime(300_000);
  await vi.waitFor(() => expect(openHosts()).toEqual([]));
});

it('waits for no last words of a dictation that was cancelled', async () => {
  const { call } = await startCloudSpeech();
  server().serveNext(({ send }) => send({ type: 'session.updated' }));
  await call('dictationRealtimeStart', {});
  await call('dictationRealtimeSend', FRAME);
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  expect(await call('dictationRealtimeStop', true)).toMatchObject({ success: true, text: '' });
  expect(server().sessions[0]?.messages).toEqual([]);
});

it('trusts no session that the computer has slept over', async () => {
  const { call } = await startCloudSpeech();
  await call('dictationRealtimeWarmup', {});
  vi.spyOn(performance, 'now').mockReturnValue(performance.now() - 3_600_000);
  expect(await call('dictationRealtimeStart', {})).toEqual({ success: true, usedWarmConnection: false });
});

it('gives the sound to a new Deepgram socket when the one that stood by has gone deaf', async () => {
  const { call } = await startCloudSpeech();
  holdTheClock();
  server().serveNext(() => undefined);
  await call('deepgramStreamingWarmup', {});
  await call('deepgramStreamingStart', {});
  await call('deepgramStreamingSend', FRAME);
  vi.advanceTimersByTime(2500);
  await call('deepgramStreamingSend', speechOf(2));
  expect(await call('deepgramStreamingStop')).toMatchObject({ text: HEARD, model: 'nova-3' });
  expect(server().sessions[1]?.audio.map(({ length }) => length)).toEqual([1600, 2]);
});

it('opens a session again that the provider closed while it stood by', async () => {
  const { call } = await startCloudSpeech();
  holdTheClock();
  await call('deepgramStreamingWarmup', {});
  server().sessions[0]?.socket.close();
  await vi.waitFor(async () =>
    expect(await call('deepgramStreamingStatus')).toMatchObject({ hasWarmConnection: false }),
  );
  vi.advanceTimersByTime(2000);
  await vi.waitFor(async () =>
    expect(await call('deepgramStreamingStatus')).toMatchObject({ hasWarmConnection: true }),
  );
});
