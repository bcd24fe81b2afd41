/*
 * Turns a finished recording into text by way of a live session. The recording is decoded to
 * 16-bit samples, which go to a streaming client in quarter-second frames at the pace of speech. A
 * failure that the client reports through its callbacks stops the playback and is thrown once the
 * disconnect has returned.
 */
import { delay } from '../../../../shared/async/delay.ts';
import { codedError } from '../../../../shared/codedError.ts';
import type { LiveRoute } from '../../../../shared/speech/transcriptionRoute.ts';
import { wavToInt16Samples } from '../../../../shared/speech/wav.ts';
import { toEngineWav } from '../../audio/ffmpegUtils.ts';
import { type RealtimeNeeds, realtimeProvider } from './realtimeProviders.ts';
import type { DictationClient } from './streamingClient.ts';

const SAMPLE_RATE = 16_000;
const FRAME_MS = 250;
/**
 * 16,000 samples a second × 250 ms / 1000 = 4000 samples, or 8000 bytes, in a frame.
 */
const FRAME_SAMPLES = (SAMPLE_RATE * FRAME_MS) / 1000;

/** A provider ends a session whose sound comes faster than people speak. */
async function playInto(client: DictationClient, samples: Int16Array, isBroken: () => boolean) {
  for (let start = 0; start < samples.length && !isBroken(); start += FRAME_SAMPLES) {
    // subarray shares the memory of the whole recording, so the offset and length must go along;
    // the buffer alone would send everything each time. The last frame may be shorter.
    const { buffer, byteOffset, byteLength } = samples.subarray(start, start + FRAME_SAMPLES);
    client.sendAudio(new Uint8Array(buffer, byteOffset, byteLength));
    await delay(FRAME_MS);
  }
}

/** Has a provider that takes no recordings hear one as if it were spoken now. */
export async function hearRecording(
  recording: Uint8Array,
  { provider, ...options }: LiveRoute,
  needs: RealtimeNeeds,
): Promise<{ text: string; model: string }> {
  const samples = wavToInt16Samples(await toEngineWav(recording, needs));
  const { client: createClient, credential } = realtimeProvider(`${provider}-realtime`);
  const client = createClient(needs);
  let failure: Error | undefined;
  client.onError = (error) => {
    failure ??= error;
  };
  client.onConnectionLost = ({ message }) => {
    failure ??= codedError(message, { code: 'ECONNRESET' });
  };
  try {
    await client.connect({ ...options, sampleRate: SAMPLE_RATE, token: await credential(needs, {}) });
    await playInto(client, samples, () => failure !== undefined);
    // After a failure the client is told not to wait for outstanding text. The failure is looked
    // at again below, since one may still arrive during this wait.
    const { text, incomplete } = await client.disconnect(failure === undefined);
    if (failure) throw failure;
    if (incomplete) throw codedError('The provider has not sent all of the text', { code: 'ETIMEDOUT' });
    return { text, model: client.currentModel ?? options.model };
  } finally {
    client.cleanup();
  }
}
