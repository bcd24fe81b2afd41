export type MacWhisperItemKind = 'meeting' | 'voiceMemo' | 'file';

/** One item of the other application's library. Times are ISO texts. */
export interface MacWhisperItemSummary {
  /** The same at every scan. */
  key: string;
  kind: MacWhisperItemKind;
  title: string | null;
  startedAt: string | null;
  durationSeconds: number;
}

export type MacWhisperSkipReason =
  | 'duplicate'
  | 'already-in-orvane'
  | 'already-imported'
  | 'deleted-in-orvane'
  | 'no-audio'
  | 'unsafe-path'
  | 'no-recording-time';

interface MacWhisperCounts {
  meetings: number;
  meetingsWithBothTracks: number;
  meetingsMissingAudio: number;
  voiceMemos: number;
  files: number;
  duplicates?: number;
  alreadyInOrvane?: number;
  alreadyImported?: number;
  /** Their notes lost the audio in a crash; the import finishes them. */
  resumable?: number;
  toImport?: number;
  toImportMeetings?: number;
}

export interface MacWhisperImportResult {
  success: boolean;
  reason?: 'not-installed' | 'failed';
  cancelled?: boolean;
  total?: number;
  imported: number;
  skipped: Array<MacWhisperItemSummary & { reason: MacWhisperSkipReason; noteId?: number }>;
  failed: Array<MacWhisperItemSummary & { reason: 'disk-full' | 'failed'; error: string }>;
  calendar?: {
    success: boolean;
    reason?: string;
    chunks?: number;
    failedChunks?: number;
    eventCount?: number;
    cancelled?: boolean;
  } | null;
}

export interface MacWhisperImportProgress {
  phase: 'scanning' | 'scanned' | 'calendar' | 'importing' | 'done' | 'cancelled' | 'failed';
  total?: number;
  done?: number;
  imported?: number;
  skipped?: number;
  failed?: number;
  current?: MacWhisperItemSummary;
  calendar?: { done: number; total: number; events: number };
  result?: MacWhisperImportResult;
  preview?: { counts: MacWhisperCounts };
}

/** Only the first fields are there for a quick look; only `installed` where there is no library. */
export interface MacWhisperScanResult {
  installed: boolean;
  error?: 'unreadable';
  counts?: MacWhisperCounts;
  range?: { from: string; to: string } | null;
  totalHours?: number;
  micSpeakerKnown?: boolean;
  toImportHours?: number;
  estimatedProcessingMinutes?: number;
  duplicates?: Array<{
    reason: 'same-time' | 'same-file';
    kept: MacWhisperItemSummary;
    dropped: MacWhisperItemSummary[];
  }>;
  alreadyInOrvane?: Array<MacWhisperItemSummary & { noteId: number; noteTitle: string; overlap: number }>;
  missingAudio?: Array<
    MacWhisperItemSummary & {
      problems: Array<{
        track: string;
        reason: 'unsafe-path' | 'missing-file' | 'not-a-file' | 'no-media-row';
      }>;
    }
  >;
  skipped?: Array<MacWhisperItemSummary & { reason: MacWhisperSkipReason; noteId?: number }>;
  importing?: MacWhisperImportProgress | null;
  lastResult?: MacWhisperImportResult | null;
}
