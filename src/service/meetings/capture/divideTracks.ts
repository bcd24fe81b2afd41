import { createReadStream, createWriteStream } from 'node:fs';
import { stat, truncate } from 'node:fs/promises';
import { pipeline } from 'node:stream/promises';
import { gapsFrom, gapsUntil, tracksOf } from '../../../shared/meetings/audioMeta.ts';
import { MEETING_BYTES_PER_SECOND } from '../../../shared/speech/audioUtils.ts';
import type { CapturedTrack, CapturedTracks } from './records.ts';

interface Cut {
  position: number;
  earlier: CapturedTrack;
  later: CapturedTrack;
}

function cutAt(track: CapturedTrack, time: number): Cut {
  const { pcmPath, startedAt, gaps } = track;
  const seconds = Math.max(0, (time - startedAt) / 1000);
  return {
    position: Math.round((seconds * MEETING_BYTES_PER_SECOND) / 2) * 2,
    earlier: { ...track, gaps: gapsUntil(gaps, seconds) },
    later: {
      ...track,
      pcmPath: pcmPath.replace(/\.pcm$/, '-next.pcm'),
      startedAt: Math.max(time, startedAt),
      gaps: gapsFrom(gaps, seconds),
      callEndedAt: undefined,
    },
  };
}

/** Moves what was recorded since then into files of its own. Where that fails, all of it is still in the earlier ones. */
export async function divideTracks(
  tracks: CapturedTracks,
  since: number,
  saveRecord: (later: CapturedTracks) => Promise<void>,
): Promise<Record<'earlier' | 'later', CapturedTracks>> {
  const [earlier, later] = [{ ...tracks }, { system: null, mic: null } as CapturedTracks];
  const cuts: Cut[] = [];
  for (const [kind, track] of tracksOf({ tracks })) {
    const cut = cutAt(track, since);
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
