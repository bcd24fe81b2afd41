import type { TranscriptSegment } from './segmentFields.ts';

export interface DiarizationCompletionPlan {
  targetNoteId: number | null;
  /** Whether the open transcript view may show the result. */
  isCurrentSession: boolean;
}

/** A result goes to the note of its own recording, whichever is on screen by then. */
export function resolveDiarizationTarget(arrival: {
  payloadNoteId?: number | null;
  payloadSessionId?: string | null;
  /** What the window waits for. */
  currentSessionId: string | null;
  /** Null while nothing records. */
  activeRecordingNoteId: number | null;
}): DiarizationCompletionPlan {
  const targetNoteId = arrival.payloadNoteId ?? null;
  // Shown, the finished part would be drawn over the recording that goes on in the same note.
  const isSuperseded = targetNoteId !== null && targetNoteId === arrival.activeRecordingNoteId;
  const isAwaited =
    arrival.currentSessionId === null || arrival.currentSessionId === arrival.payloadSessionId;
  return { targetNoteId, isCurrentSession: !isSuperseded && isAwaited };
}

/** The lines that a result is merged into. Live lines of another note would blend two transcripts. */
export function selectBaseSegments(known: {
  persistedSegments: TranscriptSegment[] | null;
  liveSegments: TranscriptSegment[];
  recordingNoteId: number | null;
  targetNoteId: number;
}): TranscriptSegment[] {
  return known.persistedSegments ?? (known.recordingNoteId === known.targetNoteId ? known.liveSegments : []);
}
