/*
 * Puts WAV files together from single chunks and gives them to the readers, so that a case can
 * misstate a size, add a chunk or leave one out. The sound data is the same three samples wherever
 * there is any.
 */
import { expect, test } from 'vitest';
import {
  computeFloat32RMS,
  isPcm16Mono16kWav,
  isWavFormat,
  parseWavFormat,
  wavToFloat32Samples,
} from './wav.ts';

const ascii = (text: string) => [...text].map((letter) => letter.charCodeAt(0));
/**
 * A size given apart from the body lets a header promise more than follows. An odd size gets a pad
 * byte: three bytes of LIST at 12 put the next chunk at 24, not 23.
 */
const chunk = (id: string, body: number[], size = body.length) => [
  ...ascii(id),
  ...new Uint8Array(Uint32Array.of(size).buffer),
  ...body,
  ...(size % 2 ? [0] : []),
];
/**
 * The size behind RIFF stays zero, as the readers do not look at it.
 */
const wav = (...chunks: number[][]) =>
  Uint8Array.from([...ascii('RIFF'), 0, 0, 0, 0, ...ascii('WAVE'), ...chunks.flat()]);
/**
 * Bytes 8 to 13 stay zero, for `parseWavFormat` skips them.
 */
const format = (audioFormat: number, channels: number, rate: number, bits: number) => {
  const body = new DataView(new ArrayBuffer(16));
  body.setUint16(0, audioFormat, true);
  body.setUint16(2, channels, true);
  body.setUint32(4, rate, true);
  body.setUint16(14, bits, true);
  return chunk('fmt ', [...new Uint8Array(body.buffer)]);
};
const samples = chunk('data', [...new Uint8Array(Int16Array.of(0, 16_384, -32_768).buffer)]);

test.each([
  ['the engines own shape', wav(format(1, 1, 16_000, 16), samples), true],
  [
    'a chunk of odd size before the format',
    wav(chunk('LIST', [1, 2, 3]), format(1, 1, 16_000, 16), samples),
    true,
  ],
  ['48 kHz stereo', wav(format(1, 2, 48_000, 16), samples), false],
  ['floating-point samples', wav(format(3, 1, 16_000, 32), samples), false],
  ['a format cut short', wav(chunk('fmt ', [1, 0], 16)), false],
  ['nothing behind the header', wav(), false],
])('%s: taken without conversion: %s', (_, bytes, expected) => {
  expect(isWavFormat(bytes)).toBe(true);
  expect(isPcm16Mono16kWav(bytes)).toBe(expected);
});

test('eleven bytes are no WAV', () => {
  const bytes = wav().subarray(0, 11);
  expect([isWavFormat(bytes), parseWavFormat(bytes)]).toEqual([false, null]);
  expect(() => wavToFloat32Samples(bytes)).toThrow('Buffer is not a valid WAV file');
});

test('samples become values from -1 to 1, also from a view into a larger buffer', () => {
  // The view starts at byte 3 of its buffer, so a reader that forgot `byteOffset` would meet the
  // nines.
  const padded = Uint8Array.from([9, 9, 9, ...wav(samples)]).subarray(3);
  expect([...wavToFloat32Samples(padded)]).toEqual([0, 0.5, -1]);
  expect(() => wavToFloat32Samples(wav())).toThrow('WAV data chunk not found');
  expect(computeFloat32RMS(Float32Array.of(0.5, -0.5))).toBe(0.5);
  expect(computeFloat32RMS(new Float32Array())).toBe(0);
});
