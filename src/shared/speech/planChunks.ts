import { SAMPLE_RATE } from '../meetings/words/timedWords.ts';

const CHUNK_MAX_SECONDS = 30;
const CHUNK_SEARCH_SECONDS = 10;
const FRAME = SAMPLE_RATE / 10;

/** Samples that are read a stretch at a time, as those of a file are. */
export interface Samples {
  readonly length: number;
  subarray(start: number, end: number): Int16Array;
}

/**
 * Cuts long audio at the quietest moment near each chunk's end, which keeps the cuts out of words. Ends are exclusive.
 * A moment of several tenths of a second is rather found between two sentences than between two words. Each cut reads
 * seconds of audio, so it is looked for only when it is asked for.
 */
export function* planChunks(
  samples: Samples,
  longestSeconds = CHUNK_MAX_SECONDS,
  searchSeconds = CHUNK_SEARCH_SECONDS,
  momentSeconds = 0.1,
): Generator<[start: number, end: number]> {
  const longest = Math.round(longestSeconds * SAMPLE_RATE);
  const stretch = Math.round(Math.min(searchSeconds, longestSeconds / 2) * SAMPLE_RATE);
  for (let start = 0; start < samples.length; ) {
    const limit = start + longest;
    const end =
      samples.length <= limit
        ? samples.length
        : quietestMoment(samples, limit - stretch, limit, momentSeconds * SAMPLE_RATE);
    yield [start, end];
    start = end;
  }
}

function quietestMoment(samples: Samples, from: number, to: number, length: number): number {
  const stretch = samples.subarray(from, to);
  let [moment, least] = [to, Number.POSITIVE_INFINITY];
  for (let frame = from; frame + length <= to; frame += FRAME) {
    const energy = energyOf(stretch, frame - from, frame - from + length);
    if (energy < least) [moment, least] = [frame + length / 2, energy];
  }
  return moment;
}

export function energyOf(samples: Int16Array, from: number, to: number): number {
  let energy = 0;
  for (let index = from; index < to; index++) {
    const sample = samples[index] ?? 0;
    energy += sample * sample;
  }
  return energy;
}

export function toFloats(samples: Int16Array): Float32Array<ArrayBuffer> {
  const floats = new Float32Array(samples);
  for (let index = 0; index < floats.length; index++) floats[index] = (floats[index] ?? 0) / 32_768;
  return floats;
}
