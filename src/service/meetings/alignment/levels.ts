import { FRAME_SECONDS, isAudible } from '../../../shared/meetings/words/loudness.ts';

const DEFAULT_COUPLING_DB = -20;
const STRETCH_FRAMES = 20 / FRAME_SECONDS;
/** Of a stretch's frames. The user may speak during some of them. */
const LEAST_LOUD_FRAMES = 4 / FRAME_SECONDS;
const LOUD_SHARE = 0.75;
const SPEECH_RANGE_DB = 15;
/** A smaller difference is that of another voice. */
const OTHER_DEVICE_DB = 12;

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

/** How loud the loudspeakers arrive at the microphone, in dB. It changes when a headset is put on or taken off. */
export class Coupling {
  readonly usual: number;
  readonly #stretches: number[] = [];

  constructor(system: readonly number[], mic: Levels) {
    const differences = (from: number, end: number, counts: (level: number) => boolean) =>
      system.slice(from, end).flatMap((level, frame) => {
        const heard = mic[from + frame];
        return counts(level) && heard !== undefined ? heard - level : [];
      });
    this.usual = median(differences(0, system.length, isAudible)) ?? DEFAULT_COUPLING_DB;
    const audible = new Float64Array(system.filter(isAudible)).sort();
    const speech = (audible[Math.floor(audible.length * LOUD_SHARE)] ?? 0) - SPEECH_RANGE_DB;
    for (let from = 0; from < system.length; from += STRETCH_FRAMES) {
      const ofSpeech = differences(from, from + STRETCH_FRAMES, (level) => level >= speech);
      const here = ofSpeech.length < LEAST_LOUD_FRAMES ? null : median(ofSpeech);
      // In silence nothing tells of another device
      if (here === null) this.#stretches.push(this.#stretches.at(-1) ?? this.usual);
      else this.#stretches.push(Math.abs(here - this.usual) > OTHER_DEVICE_DB ? here : this.usual);
    }
  }

  at(frame: number): number {
    return this.#stretches[Math.floor(Math.max(0, frame) / STRETCH_FRAMES)] ?? this.usual;
  }
}

/** How loud the user speaks while the call is quiet. */
export const ownLevel = (system: readonly number[], mic: Levels): number | null =>
  median(mic.filter((level, frame): level is number => isAudible(level) && !isAudible(system[frame])));
