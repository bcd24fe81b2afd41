import { WAV_HEADER_BYTES, wavHeader } from '../../../shared/speech/wav.ts';

type Samples = Int16Array<ArrayBuffer>;

/**
 * A mono WAV of the pieces in order. Every platform the window runs on keeps samples little-endian, as a WAV does.
 * These are plain bytes because reading a blob takes many milliseconds, and the transcription waits for them.
 */
export function buildWav(pieces: readonly Samples[], sampleRate: number): Uint8Array<ArrayBuffer> {
  const dataBytes = pieces.reduce((bytes, piece) => bytes + piece.byteLength, 0);
  const wav = new Uint8Array(WAV_HEADER_BYTES + dataBytes);
  wav.set(wavHeader(dataBytes, sampleRate));
  let offset = WAV_HEADER_BYTES;
  for (const { buffer, byteOffset, byteLength } of pieces) {
    wav.set(new Uint8Array(buffer, byteOffset, byteLength), offset);
    offset += byteLength;
  }
  return wav;
}

/** A WAV of floating-point channels of equal length. */
export function encodeWav(channels: readonly Float32Array[], sampleRate: number): Blob {
  const [first] = channels;
  if (!first) throw new Error('encodeWav requires at least one channel');
  const samples = new Int16Array(first.length * channels.length);
  for (const [index, channel] of channels.entries()) {
    for (let frame = 0; frame < first.length; frame += 1) {
      const sample = Math.max(-1, Math.min(1, channel[frame] ?? 0));
      samples[frame * channels.length + index] = Math.round(sample * (sample < 0 ? 32768 : 32767));
    }
  }
  return new Blob([wavHeader(samples.byteLength, sampleRate, channels.length), samples], {
    type: 'audio/wav',
  });
}
