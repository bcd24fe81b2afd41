// Samples are signed, 16 bits, little-endian. A buffer may start at any address; an odd last byte is left out.
import { WAV_HEADER_BYTES, wavHeader } from './wav.ts';

/** Of every live sound of a meeting. */
export const MEETING_STREAM_SAMPLE_RATE = 24_000;
export const MEETING_BYTES_PER_SECOND = MEETING_STREAM_SAMPLE_RATE * 2;

/** A channel below its floor counts as silent. */
export const MEETING_MIC_ACTIVITY_RMS = 0.006;
export const MEETING_SYSTEM_ACTIVITY_RMS = 0.004;

export const viewOf = (bytes: Uint8Array): DataView =>
  new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);

/** By linear interpolation. */
export function downsample24kTo16k(pcm: Uint8Array): Uint8Array<ArrayBuffer> {
  const input = viewOf(pcm);
  const inputCount = pcm.byteLength >> 1;
  const outputCount = Math.floor(inputCount / 1.5);
  const output = new DataView(new ArrayBuffer(outputCount * 2));
  for (let index = 0; index < outputCount; index++) {
    const position = index * 1.5;
    const left = Math.floor(position);
    const before = input.getInt16(left * 2, true);
    const after = input.getInt16(Math.min(left + 1, inputCount - 1) * 2, true);
    output.setInt16(index * 2, Math.round(before + (position - left) * (after - before)), true);
  }
  return new Uint8Array(output.buffer);
}

export function pcm16ToWav(pcm: Uint8Array, sampleRate = 16_000): Uint8Array<ArrayBuffer> {
  const wav = new Uint8Array(WAV_HEADER_BYTES + pcm.byteLength);
  wav.set(wavHeader(pcm.byteLength, sampleRate));
  wav.set(pcm, WAV_HEADER_BYTES);
  return wav;
}

/** From 0 to 1. */
export function computePcm16Rms(pcm: Uint8Array | null | undefined): number {
  const count = (pcm?.byteLength ?? 0) >> 1;
  if (!pcm || count === 0) return 0;
  const view = viewOf(pcm);
  let sum = 0;
  for (let index = 0; index < count; index++) sum += view.getInt16(index * 2, true) ** 2;
  return Math.sqrt(sum / count) / 32_768;
}
