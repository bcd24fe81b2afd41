import type { MeetingTrackKind } from '../../shared/bridge/meetingRecords.ts';
import type { ShellWindow } from '../../shell/index.ts';

/** A recording that follows so soon in the same note goes on with the earlier one. */
export const SAME_MEETING_MS = 60_000;

/** How a recording outlasted its call. */
export interface CallEnd {
  /** When the call let go of the microphone. */
  at: number;
  /** What the recording holds of another call, which the user wants in a note of its own. */
  next?: { noteId: number; beganAt: number };
}

/** What a running meeting tells meeting detection, which holds its prompts meanwhile and notices the call's end. */
export interface RecordingWatcher {
  /** From the first moment of a start to the first of its stop. */
  setUserRecording(isRecording: boolean): void;
  /** What led to a recording into this note, answered once. Null: the user pressed record. */
  consumeRecordingTrigger(noteId: number | null): string | null;
  beginRecordingSession(session: {
    sessionId: string;
    autoEndEligible: boolean;
    owner: ShellWindow;
    noteId: number | null;
  }): unknown;
  /** The window has found out whether the others' sound really arrives. */
  setRecordingSystemAudioAvailable(sessionId: string, available: boolean): unknown;
  /** Every real chunk, as it was captured. */
  recordMeetingAudioChunk(source: MeetingTrackKind, bytes: Uint8Array): void;
  /** The user dictates while the recorded call doesn't have the microphone: it is over, and nobody in it hears him. */
  isDictationPrivate(): boolean;
  /** Whether the recorded call is the meeting of its note. One that began before its time may be another. */
  isMeetingSure(): boolean;
  /** The window is asked to record on into the same note, or to end after so long a sleep. */
  computerSlept(sessionId: string, length: number): void;
  /** Also after a start that failed before it began a session. Null where the recording ended with its call, or had none. */
  endRecordingSession(sessionId: string): CallEnd | null;
}
