import type { TranscriptBusyRefusal } from '../../bridge/meetingRecords.ts';

export const TRANSCRIPT_BUSY = 'TRANSCRIPT_BUSY';

/** A post-meeting pass rewrites the transcript as a whole, so nobody else may until then. */
export const TRANSCRIPT_BUSY_REFUSAL: TranscriptBusyRefusal = { success: false, error: TRANSCRIPT_BUSY };
