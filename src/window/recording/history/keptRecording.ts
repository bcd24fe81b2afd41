import type { TranscriptionItem } from '../../../shared/bridge/history.ts';
import { decodeSpeech } from '../audio/audioContainer.ts';
import { PCM_SAMPLE_RATE } from '../audio/pcmSampleRate.ts';
import { type EarlyTranscript, MAX_WAV_SECONDS } from '../audio/pcmTap.ts';
import { buildWav } from '../audio/wavBuilder.ts';
import type { BatchRecording } from '../types.ts';

/** As the microphone's worklet makes them. */
const FRAME_SAMPLES = 800;
/** Decoded, a longer one would fill the page's memory. */
const MOST_SECONDS = 30 * 60;

/** A recording of the history, as an engine gets one that was just spoken. */
export async function openKeptRecording(
  sound: Uint8Array<ArrayBuffer>,
  { timestamp, audio_duration_ms: ms, route_kind }: TranscriptionItem,
  listenAlong: () => EarlyTranscript | null,
): Promise<BatchRecording> {
  const audio = new Blob([sound], { type: 'audio/webm' });
  const recording: BatchRecording = {
    audio,
    durationSeconds: ms === null ? null : ms / 1000,
    analyticsOccurredAt: timestamp,
    routeKind: route_kind === 'translation' ? route_kind : null,
  };
  const early = (recording.durationSeconds ?? 0) > MOST_SECONDS ? null : listenAlong();
  // What this page cannot decode the service can
  const samples = early && (await decodeSpeech(audio).catch(() => null));
  if (!samples) return recording;
  for (let start = 0; start < samples.length; start += FRAME_SAMPLES)
    early.take(samples.slice(start, start + FRAME_SAMPLES));
  const fits = samples.length <= MAX_WAV_SECONDS * PCM_SAMPLE_RATE;
  return { ...recording, early, ...(fits && { rawWav: buildWav([samples], PCM_SAMPLE_RATE) }) };
}
