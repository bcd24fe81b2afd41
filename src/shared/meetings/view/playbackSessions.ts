import type { MeetingPlaybackSession } from '../../bridge/meetingRecords.ts';

/** Lists of them are sorted by their offsets. */
export type PlaybackSession = MeetingPlaybackSession;

export interface SessionPosition {
  index: number;
  /** Seconds into that session. */
  offset: number;
}

const END_TOLERANCE_SECONDS = 0.5;
const JUST_BEFORE_END_SECONDS = 0.05;

const endOf = ({ offsetSeconds, durationSeconds }: PlaybackSession): number =>
  offsetSeconds + durationSeconds;

/**
 * A moment between two sessions is the beginning of the later one. Zero is that of all, though a microphone that was open
 * before the call's track has sound from before it.
 */
export function locateInSessions(sessions: readonly PlaybackSession[], time: number): SessionPosition | null {
  const index = sessions.findIndex((session) => time < endOf(session));
  const found = sessions[index];
  if (found) return { index, offset: time === 0 ? 0 : Math.max(0, time - found.offsetSeconds) };
  const last = sessions.at(-1);
  if (!last || time > endOf(last) + END_TOLERANCE_SECONDS) return null;
  return { index: sessions.length - 1, offset: Math.max(0, last.durationSeconds - JUST_BEFORE_END_SECONDS) };
}

export const playbackTotalSeconds = (sessions: readonly PlaybackSession[]): number =>
  Math.max(0, ...sessions.map(endOf));
