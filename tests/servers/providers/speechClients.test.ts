// The providers' own clients, at their own default addresses, as readers of the stand-ins that we did not write.
import https, { type RequestOptions } from 'node:https';
import { CortiClient } from '@corti/sdk';
import { DeepgramClient } from '@deepgram/sdk';
import { GoogleGenAI } from '@google/genai';
import { AssemblyAI } from 'assemblyai';
import { HttpsProxyAgent } from 'https-proxy-agent';
import OpenAI from 'openai';
import { OpenAIRealtimeWS } from 'openai/realtime/ws';
import { expect, it, onTestFinished, vi } from 'vitest';
import { withProviderServer } from '../../../src/service/providers/testing/providersTestBed.ts';
import { deferred } from '../../../src/shared/async/deferred.ts';
import { CORTI_CLIENT_ID, KEYS } from './accounts.ts';

const server = withProviderServer();
const SOUND = Buffer.alloc(4800, 0x20);
const file = new File([SOUND], 'audio.wav');
const agent = () => new HttpsProxyAgent(server().localUrl);
/**
 * A null base address keeps the client from reading one out of the environment, so it goes to its
 * built-in default. Without retries a refusal reaches the test at once.
 */
const openai = (apiKey: string = KEYS.openai) => new OpenAI({ apiKey, baseURL: null, maxRetries: 0 });

/** For clients that take no agent. */
function tunnelSockets(): void {
  // Taken before the spy is set: tunnelled would call itself if it read https.request later. It
  // passes on the options alone, so it suits callers that give neither an address nor a callback
  // as separate arguments.
  const { request } = https;
  const tunnelled = (options: RequestOptions) => request({ ...options, agent: agent() });
  const spy = vi.spyOn(https, 'request').mockImplementation(tunnelled as typeof request);
  onTestFinished(() => spy.mockRestore());
}

it("OpenAI's client reads a transcript, whole and streamed, and knows a wrong key", async () => {
  const { transcriptions } = openai().audio;
  const { heard } = server().world;
  const model = 'gpt-transcribe';
  expect(await transcriptions.create({ file, model })).toEqual({ text: heard });
  let streamed = '';
  for await (const event of await transcriptions.create({ file, model, stream: true })) {
    // The deltas joined in order must give the same text as the unstreamed answer.
    if (event.type === 'transcript.text.delta') streamed += event.delta;
  }
  expect(streamed).toBe(heard);
  await expect(openai('wrong').models.list()).rejects.toBeInstanceOf(OpenAI.AuthenticationError);
});

it("OpenAI's client holds a realtime session", async () => {
  const session = new OpenAIRealtimeWS(
    { model: 'gpt-live-transcribe', options: { agent: agent() } },
    openai(),
  );
  // Each wait is begun in the same tick as the send before it, so no answer can slip past between
  // the two.
  await session.emitted('session.created');
  const input = {
    format: { type: 'audio/pcm', rate: 24_000 },
    transcription: { model: 'gpt-live-transcribe' },
    turn_detection: null,
  } as const;
  // serveRealtime answers session.updated only for a rate of 24000 on this host and, for a
  // gpt-live model, with neither turn detection nor a language. Anything else brings an error
  // event instead.
  session.send({ type: 'session.update', session: { type: 'transcription', audio: { input } } });
  await session.emitted('session.updated');
  session.send({ type: 'input_audio_buffer.append', audio: SOUND.toString('base64') });
  session.send({ type: 'input_audio_buffer.commit' });
  const { transcript } = await session.emitted('conversation.item.input_audio_transcription.completed');
  session.close();
  expect(transcript).toBe(server().world.heard);
});

it("Deepgram's client hears a stream", async () => {
  const client = new DeepgramClient({ apiKey: KEYS.deepgram });
  // The language has to be in the address, or serveDeepgram files a complaint.
  const session = await client.listen.v1.connect({ model: 'nova-3', language: 'multi', agent: agent() });
  session.connect();
  await session.waitForOpen();
  session.sendMedia(SOUND);
  // Ends the turn. Without it only partial results would come and the loop below would go on
  // waiting.
  session.sendFinalize({ type: 'Finalize' });
  const finals: unknown[] = [];
  for await (const message of session) {
    if (message.type === 'Results' && message.is_final)
      finals.push(message.channel.alternatives[0]?.transcript);
    // Finalize leaves the socket open, so the loop has to end itself. The two results before the
    // final one, an empty text and the first word, are passed over.
    if (finals.length > 0) break;
  }
  expect(finals).toEqual([server().world.heard]);
});

it("AssemblyAI's client hears a stream with a temporary token", async () => {
  tunnelSockets();
  const { streaming } = new AssemblyAI({ apiKey: KEYS.assemblyai });
  // The route admits only a token that starts with "temporary-", so the API key itself would not
  // open the socket.
  const token = await streaming.createTemporaryToken({ expires_in_seconds: 60 });
  const session = streaming.transcriber({ token, sampleRate: 16_000, formatTurns: true });
  const finals: string[] = [];
  // The end of a turn is told twice, first in bare lower case and then formatted. Without this
  // condition finals would hold both, and the partial too.
  session.on('turn', (turn) => turn.turn_is_formatted && finals.push(turn.transcript));
  await session.connect();
  session.sendAudio(Uint8Array.from(SOUND).buffer);
  // Closing sends Terminate, which ends the turn on the server. Both final messages go out ahead
  // of Termination, so finals is filled when this resolves.
  await session.close();
  expect(finals).toEqual([server().world.heard]);
});

it("Gemini's client hears a stream", async () => {
  tunnelSockets();
  const heard = deferred<string>();
  const isReady = deferred<void>();
  const session = await new GoogleGenAI({ apiKey: KEYS.gemini }).live.connect({
    model: 'gemini-3.5-transcribe-live',
    callbacks: {
      onmessage({ setupComplete, serverContent }) {
        if (setupComplete) isReady.resolve();
        // Partial text comes under interimInputTranscription, so only the text of the ended turn
        // resolves this.
        if (serverContent?.inputTranscription?.text) heard.resolve(serverContent.inputTranscription.text);
      },
    },
  });
  // Sound that arrives before setupComplete is not taken but becomes a complaint, and no
  // transcript would follow.
  await isReady.promise;
  session.sendRealtimeInput({ audio: { data: SOUND.toString('base64'), mimeType: 'audio/pcm;rate=16000' } });
  session.sendRealtimeInput({ audioStreamEnd: true });
  expect(await heard.promise).toBe(server().world.heard);
  session.close();
});

it("Corti's client signs in and hears a stream", async () => {
  tunnelSockets();
  const auth = { clientId: CORTI_CLIENT_ID, clientSecret: KEYS['corti-client-secret'] };
  const client = new CortiClient({ tenantName: 'base', environment: 'eu', auth });
  const session = await client.transcribe.connect({ configuration: { primaryLanguage: 'en' } });
  const heard = deferred<string>();
  session.on('message', (message) => {
    // The first word comes ahead with isFinal false and must not settle the promise.
    if (message.type === 'transcript' && message.data.isFinal) heard.resolve(message.data.text);
  });
  session.sendAudio(SOUND);
  // Ends the turn but keeps the socket open, whereas an "end" message would also close it.
  session.sendFlush({ type: 'flush' });
  expect(await heard.promise).toBe(server().world.heard);
  session.close();
});
