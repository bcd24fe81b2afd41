/*
 * Checks resampling, WAV wrapping and level measurement of 16-bit samples.
 */
import { expect, it } from 'vitest';
import { computePcm16Rms, downsample24kTo16k, pcm16ToWav } from './audioUtils.ts';
import { isPcm16Mono16kWav, pcm16ToFloat32, wavToFloat32Samples } from './wav.ts';

/** At an odd address and with an odd length, as a pipe's reads can be. */
const pcm = (...samples: number[]) =>
  Uint8Array.of(9, ...new Uint8Array(Int16Array.from(samples).buffer), 9).subarray(1);

// Output 1 lies at input position 1.5: halfway from 3 to 6 is 4.5, rounded to 5, while -1.5 rounds
// up to -1.
it.each([
  [
    [0, 3, 6, 9, 12, 15],
    [0, 5, 9, 14],
  ],
  [
    [-3, -1, -2],
    [-3, -1],
  ],
  [[7], []],
])('resamples %j to %j', (input, output) => {
  expect([...new Int16Array(downsample24kTo16k(pcm(...input)).buffer)]).toEqual(output);
});

it('wraps samples into a file that the engines take as it is', () => {
  // Cuts the stray last byte, which `pcm16ToWav` would copy into the file.
  const samples = pcm(1, -2, 3).subarray(0, 6);
  const wav = pcm16ToWav(samples);
  expect([isPcm16Mono16kWav(wav), wavToFloat32Samples(wav)]).toEqual([true, pcm16ToFloat32(samples)]);
});

it('measures the level', () => {
  // `pcm()` holds one stray byte, so no whole sample.
  expect([pcm(16_384, -16_384), pcm(), null].map(computePcm16Rms)).toEqual([0.5, 0, 0]);
});
