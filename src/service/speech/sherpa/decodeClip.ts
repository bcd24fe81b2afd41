import { createAbortError } from '../../../shared/async/abortError.ts';
import type { Logger } from '../../../shared/logger.ts';
import {
  computeTranscriptionTimeoutMs,
  TRANSCRIPTION_TIMEOUT_FLOOR_MS,
} from '../../../shared/speech/transcriptionTimeLimit.ts';
import { SilentServerError } from '../../core/processes/askLocalServer.ts';
import {
  ONLINE_FINISH_IDLE_TIMEOUT_MS,
  OnlineTranscriptionStream,
  type StreamedText,
} from './onlineTranscriptionStream.ts';
import { connectTo, SAMPLE_RATE } from './parakeetConnection.ts';
import { parseOfflineMessage } from './parakeetWsResult.ts';

/** Half a second, as a live stream would bring it. */
const ONLINE_CHUNK_SAMPLES = SAMPLE_RATE / 2;
// A clip that is sent at once is decoded faster than it was spoken, but not instantly, so its limits grow with it.
const ONLINE_TIMEOUT_PER_AUDIO_SECOND_MS = 2000;
const ONLINE_IDLE_PER_AUDIO_SECOND_MS = 500;

const cancelled = () => createAbortError('parakeet-ws transcription cancelled');
const timedOut = () => new SilentServerError('parakeet-ws transcription timed out');
const failed = (cause: Error) => new Error(`parakeet-ws transcription failed: ${cause.message}`, { cause });

/** One clip for the offline server: its rate, the number of bytes that follow, then the samples. */
export function buildClipFrame(samples: Float32Array): Buffer {
  const body = Buffer.from(samples.buffer, samples.byteOffset, samples.byteLength);
  const head = Buffer.alloc(8);
  head.writeInt32LE(SAMPLE_RATE, 0);
  head.writeInt32LE(body.length, 4);
  return Buffer.concat([head, body]);
}

/** Has the offline server decode one clip, on a connection of its own. */
export function decodeOffline(port: number, samples: Float32Array, signal?: AbortSignal): Promise<string> {
  return new Promise((resolve, reject) => {
    if (signal?.aborted) return reject(cancelled());
    const socket = connectTo(port);
    let answer = '';
    const giveUp = (reason: Error) => {
      reject(reason);
      // The server goes on decoding the clip by itself.
      socket.terminate();
    };
    const cancel = () => giveUp(cancelled());
    const limitMs = computeTranscriptionTimeoutMs(samples.length / SAMPLE_RATE);
    const timer = setTimeout(() => giveUp(timedOut()), limitMs);
    signal?.addEventListener('abort', cancel, { once: true });
    socket.on('open', () => socket.send(buildClipFrame(samples)));
    socket.on('message', (message) => {
      answer += message;
      socket.send('Done');
    });
    socket.on('error', (error) => reject(failed(error)));
    socket.on('close', () => {
      clearTimeout(timer);
      signal?.removeEventListener('abort', cancel);
      if (answer) resolve(parseOfflineMessage(answer));
      // It answers silence too, so it has died or was stopped.
      else reject(new Error('parakeet-ws connection closed before transcription completed'));
    });
  });
}

/** Has the online server decode one clip as if it were spoken now. */
export async function decodeOnline(
  port: number,
  samples: Float32Array,
  logger: Logger,
  signal?: AbortSignal,
): Promise<StreamedText> {
  if (signal?.aborted) throw cancelled();
  let failure: Error | undefined;
  const onError = (error: Error) => {
    failure ??= failed(error);
  };
  const stream = new OnlineTranscriptionStream(port, { onError }, logger);
  const giveUp = (reason: Error) => {
    failure = reason;
    stream.abort();
  };
  const cancel = () => giveUp(cancelled());
  const seconds = samples.length / SAMPLE_RATE;
  const limitMs = Math.max(TRANSCRIPTION_TIMEOUT_FLOOR_MS, seconds * ONLINE_TIMEOUT_PER_AUDIO_SECOND_MS);
  const timer = setTimeout(() => giveUp(timedOut()), limitMs);
  signal?.addEventListener('abort', cancel, { once: true });

  for (let start = 0; start < samples.length; start += ONLINE_CHUNK_SAMPLES) {
    stream.sendFloat32(samples.subarray(start, start + ONLINE_CHUNK_SAMPLES));
  }
  const idleTimeoutMs = Math.max(ONLINE_FINISH_IDLE_TIMEOUT_MS, seconds * ONLINE_IDLE_PER_AUDIO_SECOND_MS);
  const heard = await stream.finish({ idleTimeoutMs });
  clearTimeout(timer);
  signal?.removeEventListener('abort', cancel);
  if (failure) throw failure;
  return heard;
}
