import type { MeetingTrackKind } from '../../../shared/bridge/meetingRecords.ts';
import { type RecordedText, type TrackGap, tracksOf } from '../../../shared/meetings/audioMeta.ts';

export const isTrackKind = (value: unknown): value is MeetingTrackKind =>
  value === 'system' || value === 'mic';

export interface CapturedTrack {
  /** Bare samples: 24 kHz, one channel, 16 bits. */
  pcmPath: string;
  /** Epoch milliseconds of its first chunk. */
  startedAt: number;
  gaps: TrackGap[];
  /** On the microphone's track only: no system track was ever expected. */
  systemAudio?: 'none';
  /** Of the whole recording. */
  text?: RecordedText | undefined;
  /** As for `ArchivedSession`. */
  callEndedAt?: number | undefined;
}

/** Null for a track that never got a chunk. */
export type CapturedTracks = Record<MeetingTrackKind, CapturedTrack | null>;

export const pcmPathsOf = (tracks: CapturedTracks): string[] =>
  tracksOf({ tracks }).map(([, { pcmPath }]) => pcmPath);

export interface CaptureTrackStats {
  chunks: number;
  bytes: number;
  seconds: number;
  startedAt: number | null;
  lastChunkAt: number | null;
  paddedSeconds: number;
  gaps: number;
  droppedAfterStop: number;
}

export interface CaptureStats extends Record<MeetingTrackKind, CaptureTrackStats> {
  noteId: number | null;
  sessionId: string | null;
  /** What led to the recording. */
  source: string | null;
  state: 'open' | 'finished' | 'discarded';
}

/** Writes one event to the diagnostics log of meetings. */
export type LogMeetingEvent = (event: string, fields?: object) => void;
