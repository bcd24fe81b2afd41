/** What the local engines take as it is: 16 kHz, one channel, 16 bits. */
export const PCM16_MONO_16K_BYTES_PER_SECOND = 32_000;

export interface WavFormat {
  /** 1 is integer PCM. */
  audioFormat: number;
  channels: number;
  sampleRate: number;
  bitsPerSample: number;
}

interface Chunk {
  id: string;
  body: DataView;
}

export const WAV_HEADER_BYTES = 44;
/** Of four hours and more, only the sound itself tells how long it is. */
const LARGEST_SIZE = 0xffff_ffff;

/** For samples of 16 bits. */
export function wavHeader(dataBytes: number, sampleRate: number, channels = 1): Uint8Array<ArrayBuffer> {
  const header = new DataView(new ArrayBuffer(WAV_HEADER_BYTES));
  const writeText = (offset: number, text: string) => {
    for (const [index, letter] of [...text].entries()) header.setUint8(offset + index, letter.charCodeAt(0));
  };
  writeText(0, 'RIFF');
  header.setUint32(4, Math.min(WAV_HEADER_BYTES - 8 + dataBytes, LARGEST_SIZE), true);
  writeText(8, 'WAVEfmt ');
  header.setUint32(16, 16, true);
  header.setUint16(20, 1, true);
  header.setUint16(22, channels, true);
  header.setUint32(24, sampleRate, true);
  header.setUint32(28, sampleRate * channels * 2, true);
  header.setUint16(32, channels * 2, true);
  header.setUint16(34, 16, true);
  writeText(36, 'data');
  header.setUint32(40, Math.min(dataBytes, LARGEST_SIZE), true);
  return new Uint8Array(header.buffer);
}

const textAt = (bytes: Uint8Array, start: number) => String.fromCharCode(...bytes.subarray(start, start + 4));

export const isWavFormat = (bytes: Uint8Array): boolean =>
  bytes.length >= 12 && textAt(bytes, 0) === 'RIFF' && textAt(bytes, 8) === 'WAVE';

/** A body never reaches past the end of the data, whatever its header says. */
function* chunksOf(bytes: Uint8Array): Generator<Chunk> {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  for (let start = 12; start + 8 <= bytes.length; ) {
    const size = view.getUint32(start + 4, true);
    const bodyStart = start + 8;
    const length = Math.min(size, bytes.length - bodyStart);
    yield {
      id: textAt(bytes, start),
      body: new DataView(bytes.buffer, bytes.byteOffset + bodyStart, length),
    };
    start = bodyStart + size + (size % 2);
  }
}

/** Null for anything but WAV data with a complete format chunk. */
export function parseWavFormat(bytes: Uint8Array): WavFormat | null {
  if (!isWavFormat(bytes)) return null;
  for (const { id, body } of chunksOf(bytes)) {
    if (id !== 'fmt ') continue;
    if (body.byteLength < 16) return null;
    return {
      audioFormat: body.getUint16(0, true),
      channels: body.getUint16(2, true),
      sampleRate: body.getUint32(4, true),
      bitsPerSample: body.getUint16(14, true),
    };
  }
  return null;
}

export function isPcm16Mono16kWav(bytes: Uint8Array): boolean {
  const format = parseWavFormat(bytes);
  return (
    format?.audioFormat === 1 &&
    format.channels === 1 &&
    format.sampleRate === 16_000 &&
    format.bitsPerSample === 16
  );
}

/** Reads 16-bit samples as values from -1 to just under 1. An odd byte at the end is left out. */
export function pcm16ToFloat32(bytes: Uint8Array): Float32Array<ArrayBuffer> {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  const samples = new Float32Array(Math.floor(bytes.byteLength / 2));
  for (let index = 0; index < samples.length; index++) {
    samples[index] = view.getInt16(index * 2, true) / 32_768;
  }
  return samples;
}

function dataOf(bytes: Uint8Array): Uint8Array {
  if (!isWavFormat(bytes)) throw new Error('Buffer is not a valid WAV file');
  const data = [...chunksOf(bytes)].find(({ id }) => id === 'data')?.body;
  if (!data) throw new Error('WAV data chunk not found');
  return new Uint8Array(data.buffer, data.byteOffset, data.byteLength);
}

/** The samples of 16-bit mono audio. */
export const wavToFloat32Samples = (bytes: Uint8Array): Float32Array<ArrayBuffer> =>
  pcm16ToFloat32(dataOf(bytes));

/** The same as they are stored, without a copy: hours of audio are hundreds of megabytes. */
export function wavToInt16Samples(bytes: Uint8Array): Int16Array {
  const data = dataOf(bytes);
  const { buffer, byteOffset } = data.byteOffset % 2 === 0 ? data : data.slice();
  return new Int16Array(buffer, byteOffset, Math.floor(data.length / 2));
}

/** The loudness of samples: their root mean square, 0 when there are none. */
export function computeFloat32RMS(samples: Float32Array): number {
  if (samples.length === 0) return 0;
  let sum = 0;
  for (const sample of samples) sum += sample * sample;
  return Math.sqrt(sum / samples.length);
}
