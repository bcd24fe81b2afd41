import type { MeetingAutoEndRequest } from '../../../shared/bridge/meetingRecords.ts';

/** A stop that names a session never stops another one. */
export const canStopMeetingRecordingSession = (activeId: string, expectedId?: string | null): boolean =>
  expectedId == null || expectedId === activeId;

/** Answers whether the request named a session. Without one it would stop whatever records. */
export function requestMeetingRecordingAutoEnd(
  request: Partial<MeetingAutoEndRequest> | null | undefined,
  stop: (sessionId: string) => Promise<unknown>,
  onError: (error: unknown, sessionId: string) => void,
): boolean {
  const sessionId = request?.sessionId;
  if (typeof sessionId !== 'string' || !sessionId.trim()) return false;
  stop(sessionId).catch((error) => onError(error, sessionId));
  return true;
}
