/*
 * Runs the streaming clients of the realtime providers against a local server that plays the
 * provider. The `connect` helper opens a client, records its callbacks in `events` in the order
 * they come, and hands out the server's side of the session. Tests then send provider messages or
 * cut the socket there, and compare the events, the audio received or the text that `disconnect`
 * returns. Where waiting matters, they fake only chosen timers, so that real socket traffic goes
 * on.
 */
import { once } from 'node:events';
import { afterEach, expect, it, onTestFinished, vi } from 'vitest';
import type { Session } from '../../../../../tests/servers/providers/routes.ts';
import type { RealtimeProviderId } from '../../../../shared/bridge/speechSettings.ts';
import { silentLogger as logger } from '../../../../shared/logger.ts';
import { pcm16ToWav } from '../../../../shared/speech/audioUtils.ts';
import { openSocket } from '../../../core/network/openSocket.ts';
import { withProviderServer } from '../../../providers/testing/providersTestBed.ts';
import { speechOf, startCloudSpeech } from '../testing/cloudSpeechTestBed.ts';
import { resample } from './openAIRealtimeStreaming.ts';
import { realtimeProvider } from './realtimeProviders.ts';
import type { ConnectOptions } from './streamingClient.ts';

const server = withProviderServer();
// Several tests fake timers and do not restore them, and the next one needs real ones to connect.
afterEach(() => vi.useRealTimers());

const TURN = 'conversation.item.input_audio_transcription';
/**
 * Carries no item id. Tests that care about which turn is meant add one themselves.
 */
const COMMITTED = { type: 'input_audio_buffer.committed' };
const completed = (transcript: string) => ({ type: `${TURN}.completed`, transcript });
/** From here on the test speaks for the provider. */
const confirmOnly = (confirmation: object) => server().serveNext(({ send }) => send(confirmation));

/**
 * Unless a test says otherwise, audio is 24 kHz with 16-bit samples, which makes 48 bytes a
 * millisecond: 4800 bytes are 100 ms. A meeting's client comes from the cloud service, a
 * dictation's straight from its provider's entry.
 */
async function connect(
  provider: RealtimeProviderId,
  { isMeeting = false, ...options }: Partial<ConnectOptions> & { isMeeting?: boolean } = {},
) {
  const { cloud, providers } = await startCloudSpeech();
  const client = isMeeting
    ? await cloud.createStreamingClient(provider)
    : realtimeProvider(provider).client({ providers, openSocket, logger });
  onTestFinished(() => client.cleanup());
  const events: unknown[][] = [];
  // The callbacks are set before connecting, so that nothing said during the handshake is missed.
  // Tests may replace them later, and `events` then no longer hears of that kind.
  client.onPartialTranscript = (text) => events.push(['partial', text]);
  client.onFinalTranscript = (text) => events.push(['final', text]);
  client.onError = ({ message }) => events.push(['error', message]);
  client.onConnectionLost = ({ message }) => events.push(['lost', message]);
  const [token = ''] = await cloud.fetchRealtimeTokens(provider, 1);
  await client.connect({ token, sampleRate: 24_000, ...options });
  // The newest session is the one just opened, even if the server has seen earlier attempts.
  return { client, events, session: server().sessions.at(-1) as Session };
}

it.each([
  'openai-realtime',
  'tinfoil-realtime',
  'assemblyai-realtime',
  'deepgram-realtime',
  'gemini-realtime',
  'corti-realtime',
] as const)('%s tells of a lost connection once, and then takes no more sound', async (provider) => {
  const { client, events, session } = await connect(provider);
  // Ends the socket without a closing handshake, which WebSocket reports as code 1006.
  session.socket.terminate();
  await expect.poll(() => events).toEqual([['lost', 'Connection lost (code: 1006)']]);
  expect([client.isConnected, client.sendAudio(speechOf(2400)), await client.disconnect()]).toEqual([
    false,
    false,
    { text: '' },
  ]);
});

it.each([
  ['openai-realtime', { type: 'session.updated' }],
  ['tinfoil-realtime', { type: 'session.updated' }],
  ['assemblyai-realtime', { type: 'Begin' }],
  ['deepgram-realtime', {}],
  ['gemini-realtime', { setupComplete: {} }],
  ['corti-realtime', { type: 'CONFIG_ACCEPTED' }],
] as const)('calls no text whole that %s has not ended', async (provider, confirmation) => {
  // Has to come before connecting, as it applies to the next connection. The server then confirms
  // the session but never says that the text is complete.
  confirmOnly(confirmation);
  const { client } = await connect(provider);
  client.sendAudio(speechOf(4800));
  // Faked only after the handshake, so that connecting runs in real time. The 30 seconds then pass
  // at once and use up the client's bounded wait.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const ending = client.disconnect();
  vi.advanceTimersByTime(30_000);
  expect(await ending).toEqual({ text: '', incomplete: true });
});

it('sends all that was held during the handshake first', async () => {
  const { cloud } = await startCloudSpeech();
  const client = await cloud.createStreamingClient('corti-realtime');
  client.beginConnecting?.();
  // Four frames of 40,000 bytes are five seconds at 16 kHz. Each call answers false because no
  // socket is open yet, but the frames are held all the same.
  const taken = [1, 2, 3, 4].map((value) => client.sendAudio(new Uint8Array(40_000).fill(value)));
  const [token = ''] = await cloud.fetchRealtimeTokens('corti-realtime', 1);
  await client.connect({ token });
  client.sendAudio(new Uint8Array([5, 5]));
  await client.disconnect();
  // The fill value marks each frame, so the first bytes show both that nothing was lost and that
  // the held frames went ahead of the live one.
  expect([taken.includes(true), server().sessions[0]?.audio.map(([first]) => first)]).toEqual([
    false,
    [1, 2, 3, 4, 5],
  ]);
});

it.each(['deepgram', 'assemblyai'])('plays a recording to %s as if it were spoken now', async (provider) => {
  const { call } = await startCloudSpeech();
  const audioBuffer = pcm16ToWav(speechOf(20_000));
  const hear = () => call('hearRecordingLive', { audioBuffer, provider, model: 'universal-3-5-pro' });
  const begunAt = Date.now();
  expect(await hear()).toMatchObject({ text: 'Hello from the cloud.' });
  // At 16 kHz, 20,000 bytes last 625 ms. Sending them all at once would finish well below the 600.
  expect(Date.now() - begunAt).toBeGreaterThan(600);
  expect(Buffer.concat(server().sessions[0]?.audio ?? [])).toHaveLength(20_000);

  const cut = hear();
  // The second call must have reached the server before its socket can be cut. The loss then comes
  // back as an answer with a code, not as a rejection.
  await expect.poll(() => server().sessions).toHaveLength(2);
  server().sessions[1]?.socket.terminate();
  expect(await cut).toMatchObject({ code: 'NETWORK_ERROR' });
});

it('mints a token for each AssemblyAI stream, and shares any other', async () => {
  const { cloud } = await startCloudSpeech();
  // Asks for two tokens and counts the different ones: 2 means that each was minted separately, 1
  // that both are the same.
  const distinct = async (provider: string) => new Set(await cloud.fetchRealtimeTokens(provider, 2)).size;
  expect([await distinct('assemblyai-realtime'), await distinct('corti-realtime')]).toEqual([2, 1]);
  await expect(distinct('openai')).rejects.toThrow('Unsupported realtime token provider: openai');
});

it('raises 16 kHz to the 24 that OpenAI wants', () => {
  const raised = resample(new Uint8Array(Int16Array.of(0, 300, -300, 9).buffer), 1.5);
  // Output sample n lies at n / 1.5 in the input. The second lies at 0.67, between 0 and 300,
  // which gives 200; the fifth at 2.67, between -300 and 9, which gives -94. The last lies past
  // the end and repeats the 9.
  expect([...new Int16Array(raised.buffer)]).toEqual([0, 200, 100, -300, -94, 9]);
});

// Each row holds what the provider answers after the client asked for the end, and the result
// expected. An empty commit leaves one turn to wait for, a further commit makes it two, and a
// failed turn marks the text as incomplete.
it.each([
  [
    'finds nothing left to commit',
    [{ type: 'error', error: { code: 'input_audio_buffer_commit_empty' } }, completed('One.')],
    { text: 'One.' },
  ],
  ['cuts another turn', [completed('One.'), COMMITTED, completed('Two.')], { text: 'One. Two.' }],
  [
    'fails at the last turn',
    [COMMITTED, completed('One.'), { type: `${TURN}.failed` }],
    { text: 'One.', incomplete: true },
  ],
])('waits for a turn that OpenAI had just cut, when the end %s', async (_how, answers, end) => {
  confirmOnly({ type: 'session.updated' });
  const { client, session, events } = await connect('openai-realtime');
  client.sendAudio(speechOf(4800));
  session.send(COMMITTED);
  session.send({ type: `${TURN}.delta`, delta: 'On' });
  // The partial proves that the client has read the delta, and so also the commit sent before it,
  // when the end begins.
  await expect.poll(() => events).toHaveLength(1);
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const ending = client.disconnect();
  for (const answer of answers) {
    session.send(answer);
    // Messages arrive in order, so the pong shows that the client has taken in the answer. After
    // the last answer it may close instead of replying, hence the race with `ending`.
    session.socket.ping();
    await Promise.race([once(session.socket, 'pong'), ending]);
  }
  // The error about an empty commit is part of a normal end and must not reach the owner.
  expect([await ending, events.filter(([kind]) => kind === 'error')]).toEqual([end, []]);
});

it('tells the turns of OpenAI as they were spoken, and keeps what it had heard of one that fails', async () => {
  const { session, events } = await connect('openai-realtime');
  const turn = (item_id: string, event: object) => session.send({ ...event, item_id });
  // The commits fix the order of speaking: long, short, last. Results may come in another order.
  turn('long', COMMITTED);
  turn('short', COMMITTED);
  turn('last', COMMITTED);
  // The second turn is finished first. It can show as partial text, but its final has to wait
  // until the long turn before it is complete.
  turn('short', completed('Thank you.'));
  turn('long', { type: `${TURN}.delta`, delta: 'Send the' });
  turn('long', completed('Send the contract.'));
  turn('last', { type: `${TURN}.delta`, delta: 'Cancel' });
  // No completed text ever comes for this turn, so the "Cancel" from its delta becomes the final.
  turn('last', { type: `${TURN}.failed` });
  await expect
    .poll(() => events.filter(([kind]) => kind === 'final').map(([, text]) => text))
    .toEqual(['Send the contract.', 'Send the contract. Thank you.', 'Send the contract. Thank you. Cancel']);
  // A partial joins the turns that are not yet final in the order spoken, which is why the
  // unfinished "Send the" stands before the finished "Thank you.".
  expect(events.filter(([kind]) => kind === 'partial').map(([, text]) => text)).toEqual([
    'Thank you.',
    'Send the Thank you.',
    'Cancel',
  ]);
});

it('takes the partial text back of a turn that was no speech after all', async () => {
  const { session, events } = await connect('openai-realtime');
  session.send({ type: `${TURN}.delta`, delta: 'Hm' });
  // An empty result withdraws "Hm" with an empty partial, and no final follows.
  session.send(completed(''));
  await expect
    .poll(() => events)
    .toEqual([
      ['partial', 'Hm'],
      ['partial', ''],
    ]);
});

it('does not wait out the handshake when OpenAI refuses the session', async () => {
  // The refusal takes the place of the confirmation. Connecting must reject with the provider's
  // own message and not with a timeout.
  confirmOnly({ type: 'error', error: { message: 'No such model' } });
  await expect(connect('openai-realtime')).rejects.toThrow('No such model');
});

it('asks for a new OpenAI session when the old one has expired, and calls that no loss', async () => {
  const { client, session, events } = await connect('openai-realtime');
  client.onSessionExpired = ({ proactive }) => events.push(['expired', proactive]);
  session.send({ type: 'error', error: { code: 'session_expired' } });
  session.socket.close();
  // Waiting for the close gives a wrong "lost" or "error" event the chance to appear. `false` says
  // that the limit had already been reached.
  await once(session.socket, 'close');
  expect(events).toEqual([['expired', false]]);
});

it.each([
  'openai-realtime',
  'assemblyai-realtime',
  'deepgram-realtime',
  'gemini-realtime',
  'corti-realtime',
] as const)('%s gives up a path on which pings are answered no longer', async (provider) => {
  // Faked before connecting, so that the timers which the client sets for its session can be moved
  // by hand.
  vi.useFakeTimers({ toFake: ['setInterval', 'setTimeout', 'clearTimeout'] });
  const { session, events } = await connect(provider);
  // With its second answer the client has read what the first one had before it
  for (const _round of ['first', 'second']) {
    session.socket.ping();
    await once(session.socket, 'pong');
  }
  // The server stops reading but keeps the socket open. Pings stay unanswered, and silence is the
  // only sign of the loss.
  session.socket.pause();
  vi.advanceTimersByTime(30_000);
  await vi.waitFor(() => expect(events).toEqual([['lost', 'Connection lost (code: 1006)']]));
});

it.each([
  ['tinfoil-realtime', 'Tinfoil'],
  ['openai-realtime', 'OpenAI'],
] as const)(
  "ends a meeting's turns with %s at pauses, and dates each by its own speech",
  async (provider, name) => {
    // The date is faked too, because the starts are compared exactly: the first speech falls at
    // 1000 and the second, 750 ms later, at 1750.
    vi.useFakeTimers({ toFake: ['setInterval', 'setTimeout', 'clearTimeout', 'Date'], now: 1000 });
    confirmOnly({ type: 'session.updated' });
    const { client, session, events } = await connect(provider, { isMeeting: true });
    const starts: number[] = [];
    client.onFinalTranscript = (_text, startedAt) => starts.push(startedAt);
    client.sendAudio(speechOf(4800));
    vi.advanceTimersByTime(750);
    client.sendAudio(speechOf(4800));
    session.send(completed('One.'));
    session.send(completed('Two.'));
    await vi.waitFor(() => expect(starts).toEqual([1000, 1750]));
    vi.advanceTimersByTime(22_000);
    // The server only confirmed the session and answers nothing by itself, so the client gives the
    // connection up. The finals are absent here because their callback was replaced above.
    expect(events).toEqual([['lost', `${name} Realtime did not finish a turn`]]);
  },
);

it('makes each AssemblyAI turn final once, whatever its words', async () => {
  const { client, session, events } = await connect('assemblyai-realtime');
  // Turn order, text and whether it is formatted. Turn 1 repeats the words of turn 0 and still
  // counts; turn 2 changes its words when formatted and comes twice, but counts once; turns 3 and
  // 4 never get a formatted text.
  const turns = [
    [0, 'yes', false],
    [0, 'Yes.', true],
    [1, 'Yes.', true],
    [2, 'twenty five', false],
    [2, '25', true],
    [2, '25', true],
    [3, 'never formatted', false],
    [4, 'cut off', false],
  ] as const;
  for (const [turn_order, transcript, turn_is_formatted] of turns) {
    session.send({ type: 'Turn', turn_order, transcript, turn_is_formatted, end_of_turn: true });
  }
  session.socket.close();
  // The loss has to be the last event, so the texts still pending were made final before it.
  await expect.poll(() => events.at(-1)?.[0]).toBe('lost');
  expect(client.completedSegments).toEqual(['Yes.', 'Yes.', '25', 'never formatted', 'cut off']);
  expect(events.filter(([kind]) => kind === 'final')).toHaveLength(5);
});

it('sends AssemblyAI only frames of 50 to 250 ms', async () => {
  const { client, session } = await connect('assemblyai-realtime', { sampleRate: 16_000 });
  // One millisecond is 32 bytes here, so frames must have 1600 to 8000. Three of 640 make 1920;
  // 17,000 gives two of 8000 and leaves 1000, which the next 600 fill up to 1600. The last 100 are
  // too short and are not sent.
  for (const bytes of [640, 640, 640, 17_000, 600, 100]) client.sendAudio(speechOf(bytes));
  await client.disconnect();
  expect(session.audio.map(({ length }) => length)).toEqual([1920, 8000, 8000, 1600]);
});

// The model decides how the terms are passed: nova-3 takes `keyterm`, nova-2 takes `keywords`.
// "auto" becomes `multi`, and the empty term is left out.
it.each([
  ['de-DE', 'model=nova-3&punctuate=true&interim_results=true&language=de-DE&keyterm=a&keyterm=b+c'],
  ['zh', 'model=nova-2&punctuate=true&interim_results=true&language=zh&keywords=a&keywords=b+c'],
  ['auto', 'model=nova-3&punctuate=true&interim_results=true&language=multi&keyterm=a&keyterm=b+c'],
])("chooses Deepgram's model by the language %s", async (language, query) => {
  const { session } = await connect('deepgram-realtime', { language, keyterms: ['a', '', 'b c'] });
  expect(session.url.search).toBe(`?encoding=linear16&sample_rate=24000&channels=1&${query}`);
});

// Each case offers 400 copies of its term and counts those in the session that was opened in the
// end. Terms may be cut or given up, but connecting must succeed.
it.each([
  ['as many terms as surely fit', 'Nairobi', 125],
  ['no terms at all where they are refused all the same', 'xqzvk', 0],
])('gives Deepgram %s', async (_what, term, sent) => {
  const { session } = await connect('deepgram-realtime', { keyterms: Array(400).fill(term) });
  expect(session.url.searchParams.getAll('keyterm')).toHaveLength(sent);
});

// The region is dropped, so "de-AT" becomes "de". The English model gets no such parameter, which
// reads as null.
it.each([
  ['universal-3-5-pro', '["de"]'],
  ['universal-streaming-english', null],
])('tells the AssemblyAI model %s the languages %s', async (model, languages) => {
  const { session } = await connect('assemblyai-realtime', { model, language: 'de-AT' });
  expect(session.url.searchParams.get('language_codes')).toBe(languages);
});

it('does not wait out the handshake when Corti refuses the language', async () => {
  await expect(connect('corti-realtime', { language: 'xx' })).rejects.toThrow('language unavailable');
});

it.each([
  ['deepgram-realtime', 5350],
  ['assemblyai-realtime', 5350],
  ['corti-realtime', 6000],
] as const)('%s dates what was said by the clock that its owner sets', async (provider, endedAt) => {
  const { client } = await connect(provider);
  const times: number[][] = [];
  client.onFinalTranscript = (_text, ...spoken) => times.push(spoken);
  // 12,000 silent bytes last 250 ms, so speech begins at 5000 + 250 = 5250. Another 100 ms of
  // sound ends it at 5350; for Corti the expected end is 6000.
  client.sessionStartedAt = 5000;
  client.sendAudio(new Uint8Array(12_000));
  client.sendAudio(speechOf(4800));
  await client.disconnect();
  expect(times).toEqual([[5250, endedAt]]);
});

it('does not wait for Gemini when it has ended the turn and only the room was heard since', async () => {
  const { client, session, events } = await connect('gemini-realtime', { model: 'whisper-1' });
  session.send({ serverContent: { inputTranscription: { text: 'Done.' }, generationComplete: true } });
  await expect.poll(() => events).toHaveLength(1);
  // Nobody advances these timers, so a `disconnect` that waited for its timeout would never
  // settle.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  client.sendAudio(new Uint8Array(1600));
  expect(await client.disconnect()).toEqual({ text: 'Done.' });
  // The requested model is not one of Gemini's, and the setup message names a live model of Gemini
  // instead.
  expect(session.messages[0]).toMatchObject({ setup: { model: 'models/gemini-3.5-transcribe-live' } });
});
