// The providers' own clients, at their own default addresses, as readers of the stand-ins that we did not write.
import { DeepgramClient } from '@deepgram/sdk';
import { HttpsProxyAgent } from 'https-proxy-agent';
import OpenAI from 'openai';
import { OpenAIRealtimeWS } from 'openai/realtime/ws';
import { expect, it } from 'vitest';
import { withProviderServer } from '../../../src/service/providers/testing/providersTestBed.ts';
import { KEYS } from './accounts.ts';

const server = withProviderServer();
const SOUND = Buffer.alloc(4800, 0x20);
const file = new File([SOUND], 'audio.wav');
const agent = () => new HttpsProxyAgent(server().localUrl);
const openai = (apiKey: string = KEYS.openai) => new OpenAI({ apiKey, baseURL: null, maxRetries: 0 });

it("OpenAI's client reads a transcript, whole and streamed, and knows a wrong key", async () => {
  const { transcriptions } = openai().audio;
  const { heard } = server().world;
  expect(await transcriptions.create({ file, model: 'whisper-1' })).toEqual({ text: heard });
  let streamed = '';
  for await (const event of await transcriptions.create({ file, model: 'gpt-4o-transcribe', stream: true })) {
    if (event.type === 'transcript.text.delta') streamed += event.delta;
  }
  expect(streamed).toBe(heard);
  await expect(openai('wrong').models.list()).rejects.toBeInstanceOf(OpenAI.AuthenticationError);
});

it("OpenAI's client holds a realtime session", async () => {
  const session = new OpenAIRealtimeWS({ model: 'gpt-4o-transcribe', options: { agent: agent() } }, openai());
  await session.emitted('session.created');
  const input = {
    format: { type: 'audio/pcm', rate: 24_000 },
    transcription: { model: 'gpt-4o-transcribe' },
  } as const;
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
  const session = await client.listen.v1.connect({ model: 'nova-3', agent: agent() });
  session.connect();
  await session.waitForOpen();
  session.sendMedia(SOUND);
  session.sendFinalize({ type: 'Finalize' });
  const finals: unknown[] = [];
  for await (const message of session) {
    if (message.type === 'Results' && message.is_final)
      finals.push(message.channel.alternatives[0]?.transcript);
    if (finals.length > 0) break;
  }
  expect(finals).toEqual([server().world.heard]);
});
