import { execFileSync } from 'node:child_process';
import { MEETING_STREAM_SAMPLE_RATE } from '../../../shared/speech/audioUtils.ts';

export const samplesOf = (milliseconds: number): number => (milliseconds * MEETING_STREAM_SAMPLE_RATE) / 1000;

export const toPcm = (samples: ArrayLike<number>): Uint8Array =>
  new Uint8Array(Int16Array.from(samples, (sample) => Math.max(-1, Math.min(1, sample)) * 32_767).buffer);

/** The same for the same seed, and like nothing else. */
export function noise(count: number, level: number, seed = 1): Float32Array {
  let state = seed;
  return Float32Array.from({ length: count }, () => {
    state = (state * 48_271) % 2_147_483_647;
    return (state / 2_147_483_647 - 0.5) * 2 * level;
  });
}

/** A made voice, at the rate of meetings. */
export function speech(voice: 'rms' | 'slt', text: string): Float32Array {
  const command = 'flite -voice "$0" -t "$1" -o /dev/stdout | sox -V1 -t wav - -t f32 -r 24000 -c 1 -';
  return new Float32Array(
    new Uint8Array(execFileSync('sh', ['-c', command, voice, text], { maxBuffer: 1 << 26 })).buffer,
  );
}

/** What a microphone hears of loudspeakers: late, softer, and again from the walls. */
export function echoOf(played: Float32Array, delayMs: number): Float32Array {
  const paths = [
    [delayMs, 0.5],
    [delayMs + 13, -0.2],
    [delayMs + 31, 0.1],
    [delayMs + 57, 0.04],
  ] as const;
  return played.map((_sample, at) =>
    paths.reduce((sum, [late, gain]) => sum + gain * (played[at - samplesOf(late)] ?? 0), 0),
  );
}
