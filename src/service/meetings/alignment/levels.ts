import { FRAME_SECONDS, isAudible } from '../../../shared/meetings/words/loudness.ts';

const DEFAULT_COUPLING_DB = -20;

/** A frame that the microphone's track does not reach has no level. */
export type Levels = ReadonlyArray<number | undefined>;

export function median(values: readonly number[]): number | null {
  if (values.length === 0) return null;
  const sorted = new Float64Array(values).sort();
  const middle = (sorted.length - 1) / 2;
  return ((sorted[Math.floor(middle)] ?? 0) + (sorted[Math.ceil(middle)] ?? 0)) / 2;
}

export function shiftLevels(levels: readonly number[], seconds: number): Levels {
  const frames = Math.round(seconds / FRAME_SECONDS);
  return frames < 0
    ? levels.slice(-frames)
    : new Array<number | undefined>(frames).fill(undefined).concat(levels);
}

/** How loud the loudspeakers arrive at the microphone, in dB. */
export function estimateCoupling(system: readonly number[], mic: Levels): number {
  const differences: number[] = [];
  system.forEach((level, frame) => {
    const heard = mic[frame];
    if (isAudible(level) && heard !== undefined) differences.push(heard - level);
  });
  return median(differences) ?? DEFAULT_COUPLING_DB;
}

/** How loud the user speaks while the call is quiet. */
export const ownLevel = (system: readonly number[], mic: Levels): number | null =>
  median(mic.filter((level, frame): level is number => isAudible(level) && !isAudible(system[frame])));
