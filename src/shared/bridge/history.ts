import type { ErrorDetails } from '../codedError.ts';
import type { IpcResult } from '../ipcResult.ts';
import { push, request, send } from './member.ts';
import type { Flag } from './values.ts';

export type TranscriptionStatus =
  | 'completed'
  | 'failed'
  | 'pending'
  /** Cancelled by the user; its audio is kept so that it can be recovered. */
  | 'discarded';

/** One dictation of the history. */
export interface TranscriptionItem {
  id: number;
  /** After clean-up, translation or the assistant. Empty for failed and discarded rows. */
  text: string;
  /** As it was heard. */
  raw_text: string | null;
  /** When it was spoken; lists are ordered by it. Milliseconds and "Z" mark an exact captured instant. */
  timestamp: string;
  created_at: string;
  has_audio: Flag;
  audio_duration_ms: number | null;
  provider: string | null;
  model: string | null;
  status: TranscriptionStatus;
  error_message: string | null;
  error_code: string | null;
  /** The text that says it, as JSON of an `ErrorDetails`. Rows from before December 2026 have none. */
  error_details?: string | null;
  route_kind?: string | null;
  /** The texts that stood here before, the newest last, as JSON of `HeardText` records. */
  former_texts?: string | null;
  /** The same on every device. */
  client_transcription_id: string;
  deleted_at: string | null;
}

export interface FoundTranscription extends TranscriptionItem {
  /** False: nothing holds all that was looked for, and this has the most telling of it. */
  holdsAll: boolean;
  /** Where its text holds the words. */
  passage?: string;
}

export interface SaveTranscriptionOptions {
  status?: TranscriptionStatus;
  errorMessage?: string | null;
  errorCode?: string | null;
  errorDetails?: ErrorDetails | null;
  /** "translation" for a dictation that was translated, so that a retry translates it too. */
  routeKind?: string | null;
  clientTranscriptionId?: string;
  /** The time that the usage counter counts it at. */
  analyticsOccurredAt?: string;
}

/** How long things are kept, in days; 0 keeps them for ever. */
export interface RetentionSettings {
  audioRetentionDays: number;
  transcriptRetentionDays: number;
  dataRetentionEnabled: boolean;
}

/** What a shorter time would delete at once. */
export interface ExpiredHistory {
  dictations: number;
  /** In Insights, which also counts dictations that the user has deleted. */
  counters: number;
  recordings: { fileCount: number; totalBytes: number };
}

/** What was heard in a recording, and by whom. */
export interface HeardText {
  text: string;
  /** As it was heard. */
  rawText: string | null;
  provider: string | null;
  model: string | null;
}

export interface RetryResult extends IpcResult {
  transcription?: TranscriptionItem;
}

export const historyMembers = {
  saveTranscription: request<
    (
      text: string,
      rawText?: string | null,
      options?: SaveTranscriptionOptions,
    ) => { id: number; success: boolean; transcription?: TranscriptionItem }
  >({ prefix: 'db' }),
  getTranscriptions: request<
    (limit?: number, options?: { includeDiscarded?: boolean }) => TranscriptionItem[]
  >({
    prefix: 'db',
  }),
  clearTranscriptions: request<() => { cleared: number; success: boolean }>({ prefix: 'db' }),
  deleteTranscription: request<(id: number) => IpcResult>({ prefix: 'db' }),
  updateTranscriptionText: request<(id: number, text: string, rawText: string) => RetryResult>(),
  getTranscriptionById: request<(id: number) => TranscriptionItem | null>(),
  onTranscriptionAdded: push<TranscriptionItem>(),
  onTranscriptionUpdated: push<TranscriptionItem>(),
  onTranscriptionDeleted: push<{ id: number }>(),
  onTranscriptionsCleared: push<{ cleared: number }>(),
  countExpiredHistory: request<(days: number) => ExpiredHistory>(),
  syncRetentionSettings: send<[settings: RetentionSettings]>({ channel: 'retention-settings-changed' }),
};

/** Stands beside a kept recording in its row. */
export interface DictationAudioMetadata {
  durationMs?: number | undefined;
  provider?: string | undefined;
  model?: string | undefined;
}

/** What one microphone of a recording gave. */
export interface AudioSegmentPayload {
  buffer: Uint8Array;
  mimeType: string;
}

export type SegmentMergeAnswer =
  { success: true; buffer: Uint8Array; mimeType: 'audio/webm' } | { success: false; error: string };

export const dictationSearchMembers = {
  /** In the whole history, the nearest first. */
  searchTranscriptions: request<(query: string, limit?: number) => FoundTranscription[]>({ prefix: 'db' }),
};

/** What lies beside the database: recordings and texts of another one, or those that it has replaced. */
export type SetAsideKind = 'files' | 'databases';

export const setAsideMembers = {
  countSetAside: request<(kind: SetAsideKind) => number>(),
  showSetAside: request<(kind: SetAsideKind) => IpcResult>(),
};

/** The recordings behind the history. */
export const dictationAudioMembers = {
  saveTranscriptionAudio:
    request<
      (
        id: number,
        audioBuffer: Uint8Array,
        metadata?: DictationAudioMetadata,
      ) => IpcResult & { path?: string }
    >(),
  mergeAudioSegments: request<(segments: AudioSegmentPayload[]) => SegmentMergeAnswer>(),
  getAudioPath: request<(id: number) => string | null>(),
  showAudioInFolder: request<(id: number) => IpcResult>(),
  getAudioBuffer: request<(id: number) => Uint8Array | null>(),
  deleteTranscriptionAudio: request<(id: number) => IpcResult>(),
  /** `unheardCount` is how many of the files hold words that stand nowhere else. */
  getAudioStorageUsage: request<() => { fileCount: number; totalBytes: number; unheardCount: number }>(),
  deleteAllAudio: request<() => { deleted: number }>(),
  /** A kept recording was heard again. The text that it had stays within reach. */
  completeTranscription: request<(id: number, heard: HeardText) => RetryResult>(),
  /** Changes places with the text that stood there before. */
  restoreFormerText: request<(id: number) => RetryResult>(),
};
