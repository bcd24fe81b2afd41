import { energyOf } from '../../speech/planChunks.ts';

export const FRAME_SECONDS = 0.1;
/** A frame is audible above this level. */
export const ACTIVE_DBFS = -50;
/** Below this nobody speaks, however far from the microphone. */
export const SILENT_DBFS = -60;

export const isAudible = (level: number | undefined): boolean => level !== undefined && level > ACTIVE_DBFS;

/** The level of each whole frame in dBFS; digital silence is -180. */
export function loudnessFrames(samples: Int16Array, sampleRate: number): number[] {
  const size = Math.round(sampleRate * FRAME_SECONDS);
  return Array.from({ length: Math.floor(samples.length / size) }, (_, frame) => {
    const rms = Math.sqrt(energyOf(samples, frame * size, (frame + 1) * size) / size) / 32_768;
    return 20 * Math.log10(rms + 1e-9);
  });
}

/** The levels under a stretch of seconds: at least one frame, unless it begins past their end. */
export function levelsBetween(levels: ReadonlyArray<number | undefined>, from: number, to: number): number[] {
  const first = Math.max(0, Math.floor(from / FRAME_SECONDS));
  const end = Math.max(first + 1, Math.ceil(to / FRAME_SECONDS));
  return levels.slice(first, end).filter((level) => level !== undefined);
}
