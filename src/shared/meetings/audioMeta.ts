import type { MeetingTrackKind } from '../bridge/meetingRecords.ts';
import type { MeetingPipelineRun } from '../bridge/postMeetingRecords.ts';

/** The order in which a session's tracks are always worked through. */
export const TRACKS = ['system', 'mic'] as const satisfies readonly MeetingTrackKind[];

/** Names the single session of a note whose tracks lie directly in its folder. */
export const LEGACY_SESSION_ID = 'legacy';

/** A stretch that was filled with silence because no audio arrived, in seconds from the track's start. */
export interface TrackGap {
  at: number;
  seconds: number;
}

/** Those of what begins at `from`. */
export const gapsFrom = (gaps: readonly TrackGap[], from: number): TrackGap[] =>
  gaps
    .map(({ at, seconds }) => ({ at: Math.max(0, at - from), seconds: at + seconds - Math.max(at, from) }))
    .filter(({ seconds }) => seconds > 0);

/** Those of what ends at `until`. */
export const gapsUntil = (gaps: readonly TrackGap[], until: number): TrackGap[] =>
  gaps
    .filter(({ at }) => at < until)
    .map(({ at, seconds }) => ({ at, seconds: Math.min(seconds, until - at) }));

export interface ArchivedTrack {
  file: string;
  /** Raw samples are kept where they could not be encoded. */
  format: 'm4a' | 's16le';
  /** Epoch milliseconds of the first sample. */
  startedAt: number | null;
  durationSeconds: number;
  gaps?: TrackGap[];
  /** Absolute; never stored. */
  path: string;
}

/** What was written down while a recording ran. */
export interface RecordedText {
  /** "whisper:base", or a provider's name. */
  by: string;
  /** False where a connection was down for a time, or the end is missing. */
  isWhole: boolean;
}

/** One recording of a note, from a start to its stop. */
export interface ArchivedSession {
  id: string;
  startedAt: number | null;
  archivedAt?: string;
  /** Absent for an upload, and for what an earlier version recorded. */
  text?: RecordedText | undefined;
  /** Epoch milliseconds at which its call let go of the microphone, where the recording went on after that. */
  callEndedAt?: number | undefined;
  /** There was no source of system audio, so the microphone's track alone is complete. */
  systemAudio?: 'none';
  /** The system track is an uploaded mix that holds every voice. */
  source?: 'upload';
  tracks: Partial<Record<MeetingTrackKind, ArchivedTrack>>;
  /** Absolute; never stored. */
  dir: string;
}

export interface StoredPipeline extends MeetingPipelineRun {
  /** The speech model behind the built-in engine. */
  model?: string | undefined;
  /** Which of the note's speakers each of the diarizer's clusters became. */
  speakerIds?: Record<string, string>;
}

/** What a user asked of the next pass. */
export interface PendingReprocessRequest {
  id: string;
  redo: { words: boolean; speakers: boolean };
  requestedAt: string | null;
  engineId?: string;
  skipSpeakers?: true;
  diarizerId?: string;
  /** Null detects it, absent keeps the last run's. */
  numSpeakers?: number | null;
  language?: string;
}

/** All of it, as new audio needs. */
export const DEFAULT_REDO: PendingReprocessRequest['redo'] = { words: true, speakers: true };

/** Why a meeting was passed over whose machine had no speech model. */
export const NO_ENGINE = 'helper-missing';

export interface ReprocessSkipRecord {
  reason: string;
  at?: string;
  [detail: string]: unknown;
}

/** What is known of a note's kept audio. */
export interface MeetingAudioMeta {
  version: 2;
  noteId: number;
  /** Of raw tracks. */
  sampleRate: number;
  createdAt: string | null;
  /**
   * How much the note's transcript held already when the first sound came here. That was recorded on another device, or its
   * sound was deleted.
   */
  secondsBefore?: number;
  /** This note holds what was said after that note's call, from this second of its timeline on. */
  splitFrom?: { noteId: number; startSeconds: number };
  reprocessedAt?: string;
  /** Older files hold only the reason. */
  reprocessSkipped?: ReprocessSkipRecord | string;
  pipeline?: StoredPipeline;
  pendingRequest?: PendingReprocessRequest;
  /** ISO time at which a pass first began that has not ended yet. What it finished since then is not done again. */
  passBegunAt?: string | undefined;
  splitNoteId?: number;
  /** The earliest first. */
  sessions: ArchivedSession[];
}

/** The tracks that a session has, the system's first. */
export const tracksOf = <Track>(session: {
  tracks: Partial<Record<MeetingTrackKind, Track | null>>;
}): Array<[MeetingTrackKind, Track]> =>
  TRACKS.flatMap((kind) => {
    const track = session.tracks[kind];
    return track ? [[kind, track] as [MeetingTrackKind, Track]] : [];
  });

export function earliestStart(session: {
  tracks: Partial<Record<MeetingTrackKind, { startedAt?: number | null } | null>>;
}): number | null {
  const starts = tracksOf(session).flatMap(([, { startedAt }]) =>
    Number.isFinite(startedAt) ? [startedAt as number] : [],
  );
  return starts.length > 0 ? Math.min(...starts) : null;
}

/** The zero of the seconds that a note's rebuilt lines, its playback and its split are counted in. Epoch milliseconds. */
export function timelineOrigin(
  meta: Pick<MeetingAudioMeta, 'sessions' | 'secondsBefore'> | null | undefined,
): number | null {
  const first = meta?.sessions[0];
  const start = first && (first.tracks.system?.startedAt ?? earliestStart(first) ?? first.startedAt);
  return start ? start - (meta.secondsBefore ?? 0) * 1000 : null;
}

/** 0 when either is unknown. */
export const secondsBetween = (from: number | null, to: number | null): number =>
  from === null || to === null ? 0 : (to - from) / 1000;

/** The longest track of each session, summed. */
export const archiveAudioSeconds = (meta: Pick<MeetingAudioMeta, 'sessions'> | null): number =>
  (meta?.sessions ?? []).reduce(
    (sum, session) => sum + Math.max(0, ...tracksOf(session).map(([, track]) => track.durationSeconds)),
    0,
  );

export const skipReasonOf = ({ reprocessSkipped: skip }: MeetingAudioMeta): string | null =>
  typeof skip === 'string' ? skip : (skip?.reason ?? null);
