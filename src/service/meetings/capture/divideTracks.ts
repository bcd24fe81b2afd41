import { createReadStream, createWriteStream } from 'node:fs';
import { stat, truncate } from 'node:fs/promises';
import { pipeline } from 'node:stream/promises';
import { gapsFrom, gapsUntil, tracksOf } from '../../../shared/meetings/audioMeta.ts';
import { MEETING_BYTES_PER_SECOND } from '../../../shared/speech/audioUtils.ts';
import type { CapturedTrack, CapturedTracks } from './records.ts';

/** By the clock of these tracks, which is behind that of the other note by as long as the computer has slept. */
export interface LaterPart {
  since: number;
  isAheadBy: number;
}

interface Cut {
  position: number;
  earlier: CapturedTrack;
  later: CapturedTrack;
}

function cutAt(track: CapturedTrack, { since, isAheadBy }: LaterPart): Cut {
  const { pcmPath, startedAt, gaps } = track;
  const seconds = Math.max(0, (since - startedAt) / 1000);
  return {
    position: Math.round((seconds * MEETING_BYTES_PER_SECOND) / 2) * 2,
    earlier: { ...track, gaps: gapsUntil(gaps, seconds) },
    later: {
      ...track,
      pcmPath: pcmPath.replace(/\.pcm$/, '-next.pcm'),
      startedAt: Math.max(since, startedAt) + isAheadBy,
      gaps: gapsFrom(gaps, seconds),
      callEndedAt: undefined,
    },
  };
}

/** Moves the later part into files of its own. Where that fails, all of it is still in the earlier ones. */
export async function divideTracks(
  tracks: CapturedTracks,
  part: LaterPart,
  saveRecord: (later: CapturedTracks) => Promise<void>,
): Promise<Record<'earlier' | 'later', CapturedTracks>> {
  const [earlier, later] = [{ ...tracks }, { system: null, mic: null } as CapturedTracks];
  const cuts: Cut[] = [];
  for (const [kind, track] of tracksOf({ tracks })) {
    const cut = cutAt(track, part);
    if (cut.position >= (await stat(track.pcmPath)).size) continue;
    cuts.push(cut);
    earlier[kind] = cut.earlier;
    later[kind] = cut.later;
  }
  await saveRecord(later);
  for (const { position: start, earlier: source, later: target } of cuts)
    await pipeline(
      createReadStream(source.pcmPath, { start }),
      createWriteStream(target.pcmPath, { mode: 0o600 }),
    );
  for (const { position, earlier: source } of cuts) await truncate(source.pcmPath, position);
  return { earlier, later };
}
