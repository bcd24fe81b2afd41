import type {
  RecordingWriteOptions,
  TranscriptBusyRefusal,
  TranscriptBusyState,
} from '../../bridge/meetingRecords.ts';

export const TRANSCRIPT_BUSY = 'TRANSCRIPT_BUSY';

export const transcriptBusyRefusal = (busy: TranscriptBusyState): TranscriptBusyRefusal => ({
  success: false,
  error: TRANSCRIPT_BUSY,
  busy,
});

/** A recording's own writes pass the lock: refused, their words would be gone for good. */
export const isRecordingWrite = (options?: RecordingWriteOptions | null): boolean =>
  options?.origin === 'recording';
