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

/** What the microphone has more than the call, in dB, where that speaks. */
type Differences = ReadonlyArray<number | undefined>;

/** It was noticed in the stretch that begins at `from`. Answers the frame from which on the later coupling fits better. */
function changeOf(
  differences: Differences,
  from: number,
  earlier: { from: number; coupling: number },
  later: number,
): number {
  const first = Math.max(earlier.from, from - STRETCH_FRAMES);
  let [change, misfit, least] = [first, 0, 0];
  for (let frame = first; frame < from + STRETCH_FRAMES; frame++) {
    const difference = differences[frame];
    if (difference !== undefined)
      misfit += Math.abs(difference - earlier.coupling) - Math.abs(difference - later);
    if (misfit < least) [change, least] = [frame + 1, misfit];
  }
  return change;
}

/** How loud the loudspeakers arrive at the microphone, in dB. It changes when a headset is put on or taken off. */
export class Coupling {
  readonly usual: number;
  readonly #ofFrames: Float64Array;

  constructor(system: readonly number[], mic: Levels) {
    const differencesAt = (counts: (level: number) => boolean): Differences =>
      system.map((level, frame) => {
        const heard = mic[frame];
        return counts(level) && heard !== undefined ? heard - level : undefined;
      });
    const known = (differences: Differences) => differences.filter((difference) => difference !== undefined);
    this.usual = median(known(differencesAt(isAudible))) ?? DEFAULT_COUPLING_DB;
    const audible = new Float64Array(system.filter(isAudible)).sort();
    const speech = (audible[Math.floor(audible.length * LOUD_SHARE)] ?? 0) - SPEECH_RANGE_DB;
    const ofSpeech = differencesAt((level) => level >= speech);
    this.#ofFrames = new Float64Array(system.length);
    let before: { from: number; coupling: number } | undefined;
    for (let from = 0; from < system.length; from += STRETCH_FRAMES) {
      const stretch = known(ofSpeech.slice(from, from + STRETCH_FRAMES));
      const here = stretch.length < LEAST_LOUD_FRAMES ? null : median(stretch);
      // In silence nothing tells of another device
      if (here === null && before) continue;
      const coupling = here !== null && Math.abs(here - this.usual) > OTHER_DEVICE_DB ? here : this.usual;
      const since =
        before && Math.abs(coupling - before.coupling) > OTHER_DEVICE_DB
          ? changeOf(ofSpeech, from, before, coupling)
          : from;
      this.#ofFrames.fill(coupling, since);
      before = { from: since, coupling };
    }
  }

  at(frame: number): number {
    return this.#ofFrames[Math.floor(Math.max(0, frame))] ?? this.usual;
  }
}

/** How loud the user speaks while the call is quiet. */
export const ownLevel = (system: readonly number[], mic: Levels): number | null =>
  median(mic.filter((level, frame): level is number => isAudible(level) && !isAudible(system[frame])));
