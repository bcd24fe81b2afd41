/*
 * Derives from a meeting's audio metadata when its sound began and ended, and how far its
 * transcript has come. Both functions work on the values they are given and read nothing
 * themselves, so the caller supplies whether the note is being recorded, is queued or can get a
 * pass.
 */
import {
  type MeetingAudioMeta,
  skipReasonOf,
  timelineOrigin,
  tracksOf,
} from '../../../shared/meetings/audioMeta.ts';

/** Epoch milliseconds. */
export interface ArchiveFacts {
  /** The zero of an export's clock. */
  startedAtMs: number | null;
  /** The zero of a rebuilt transcript's seconds. */
  originMs: number | null;
  endMs: number | null;
}

export interface PipelineFacts {
  state: 'live' | 'none' | 'processing' | 'final';
  engine: string | null;
  ran_at: string | null;
  skipped_reason: string | null;
}

interface PassRuntime {
  recording: boolean;
  queued: boolean;
  canRunPass: boolean;
}

export function archiveFacts(meta: MeetingAudioMeta | null): ArchiveFacts | null {
  const first = meta?.sessions[0];
  if (!meta || !first) return null;
  // The latest end among the tracks of all sessions counts. A track without a start of its own
  // takes its session's, and one with neither is left out: a start of 1000 and 60 seconds give
  // 61000.
  const ends = meta.sessions.flatMap((session) =>
    tracksOf(session).flatMap(([, track]) => {
      const start = track.startedAt ?? session.startedAt;
      return start === null ? [] : start + track.durationSeconds * 1000;
    }),
  );
  // Seconds before the first session move the start back: 100000 with 5 seconds gives 95000. An
  // unknown start stays null.
  return {
    startedAtMs: first.startedAt && first.startedAt - (meta.secondsBefore ?? 0) * 1000,
    originMs: timelineOrigin(meta),
    endMs: ends.length > 0 ? Math.max(...ends) : null,
  };
}

const open = (state: PipelineFacts['state']): PipelineFacts => ({
  state,
  engine: null,
  ran_at: null,
  skipped_reason: null,
});

/** Whether a note's transcript may still change by itself. */
export function pipelineOf(
  meta: MeetingAudioMeta | null,
  { recording, queued, canRunPass }: PassRuntime,
): PipelineFacts {
  // The order of these tests matters: a running recording outweighs the rest, even while no
  // session is listed yet.
  if (recording) return open('live');
  if (!meta?.sessions.length) return open('none');
  const { pendingRequest, reprocessedAt, reprocessSkipped, splitFrom, pipeline } = meta;
  // A pending request asks for a pass even if an earlier one has run. Without a request, a pass is
  // awaited until the note was reprocessed, skipped or split off.
  const awaitsPass = Boolean(pendingRequest) || !(reprocessedAt || reprocessSkipped || splitFrom);
  if (queued || (awaitsPass && canRunPass)) return open('processing');
  // A finished pass outweighs a skip reason, and a blank reason counts as none.
  const skipped = reprocessedAt ? null : skipReasonOf(meta)?.trim() || null;
  return {
    state: 'final',
    engine: pipeline?.engineId ?? null,
    ran_at: pipeline?.ranAt ?? reprocessedAt ?? null,
    // A tool would wait for ever for a pass that cannot run on this machine.
    skipped_reason: awaitsPass ? 'helper-missing' : skipped,
  };
}
