import { WAV_HEADER_BYTES } from '../../../shared/speech/wav.ts';
import { PCM_SAMPLE_RATE } from './pcmSampleRate.ts';
import { encodeWav } from './wavBuilder.ts';

/** What custom transcription endpoints take as it is; a relabelled upload would not satisfy them. */
const ACCEPTED_CONTAINERS = ['wav', 'x-wav', 'wave', 'mpeg', 'mp3', 'flac'];

export function needsWavConversion(provider: string, contentType: string, bytes?: number): boolean {
  if (provider !== 'custom' || bytes === 0 || !contentType) return false;
  const type = contentType.toLowerCase();
  return !ACCEPTED_CONTAINERS.some((container) => type.includes(container));
}

export function downmixToMono(channels: readonly Float32Array[]): Float32Array {
  const [first] = channels;
  if (!first) throw new Error('downmixToMono requires at least one channel');
  if (channels.length === 1) return first;
  return first.map(
    (_sample, frame) => channels.reduce((sum, channel) => sum + (channel[frame] ?? 0), 0) / channels.length,
  );
}

/** The samples of a recording at 16 kHz, mono. */
export const decodeSpeech = async (recording: Blob): Promise<Int16Array<ArrayBuffer>> =>
  new Int16Array(await (await convertToWav(recording)).slice(WAV_HEADER_BYTES).arrayBuffer());

/** Decodes a recording and writes it as a 16 kHz mono WAV. */
export async function convertToWav(recording: Blob): Promise<Blob> {
  if (typeof OfflineAudioContext === 'undefined') {
    throw new Error('Web Audio is unavailable in this context');
  }
  const context = new OfflineAudioContext(1, 1, PCM_SAMPLE_RATE);
  const decoded = await context.decodeAudioData(await recording.arrayBuffer());
  const channels = Array.from({ length: decoded.numberOfChannels }, (_value, index) =>
    decoded.getChannelData(index),
  );
  return encodeWav([downmixToMono(channels)], decoded.sampleRate);
}
