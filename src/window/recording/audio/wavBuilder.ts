export const WAV_HEADER_BYTES = 44;
const BYTES_PER_SAMPLE = 2;

type Samples = Int16Array<ArrayBuffer>;

function wavHeader(dataBytes: number, sampleRate: number, channels: number): ArrayBuffer {
  const header = new DataView(new ArrayBuffer(WAV_HEADER_BYTES));
  const writeText = (offset: number, text: string) => {
    for (const [index, character] of [...text].entries()) {
      header.setUint8(offset + index, character.charCodeAt(0));
    }
  };
  writeText(0, 'RIFF');
  header.setUint32(4, WAV_HEADER_BYTES - 8 + dataBytes, true);
  writeText(8, 'WAVEfmt ');
  header.setUint32(16, 16, true);
  header.setUint16(20, 1, true);
  header.setUint16(22, channels, true);
  header.setUint32(24, sampleRate, true);
  header.setUint32(28, sampleRate * channels * BYTES_PER_SAMPLE, true);
  header.setUint16(32, channels * BYTES_PER_SAMPLE, true);
  header.setUint16(34, 8 * BYTES_PER_SAMPLE, true);
  writeText(36, 'data');
  header.setUint32(40, dataBytes, true);
  return header.buffer;
}

/**
 * A mono WAV of the pieces in order. Every platform the window runs on keeps samples little-endian, as a WAV does.
 * These are plain bytes because reading a blob takes many milliseconds, and the transcription waits for them.
 */
export function buildWav(pieces: readonly Samples[], sampleRate: number): Uint8Array<ArrayBuffer> {
  const dataBytes = pieces.reduce((bytes, piece) => bytes + piece.byteLength, 0);
  const wav = new Uint8Array(WAV_HEADER_BYTES + dataBytes);
  wav.set(new Uint8Array(wavHeader(dataBytes, sampleRate, 1)));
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
