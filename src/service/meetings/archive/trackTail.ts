import { type ArchivedTrack, gapsFrom, secondsBetween } from '../../../shared/meetings/audioMeta.ts';
import type { KeptTrack } from './keepTrack.ts';

/** What is left of a track after a cut on its note's timeline, and where that cut lies in the track itself. */
export function trackTail(
  { file, format, startedAt, durationSeconds, gaps = [] }: ArchivedTrack,
  origin: number | null,
  cutSeconds: number,
): { from: number; tail: KeptTrack } | null {
  const from = Math.max(0, cutSeconds - secondsBetween(origin, startedAt));
  if (format !== 'm4a' || from >= durationSeconds) return null;
  const tail = {
    file,
    format,
    startedAt: startedAt === null ? null : startedAt + from * 1000,
    durationSeconds: durationSeconds - from,
    gaps: gapsFrom(gaps, from),
  };
  return { from, tail };
}
