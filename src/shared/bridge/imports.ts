import type { IpcResult } from '../ipcResult.ts';
import type { NoteTab } from '../meetings/view/noteTabs.ts';
import type {
  MacWhisperImportProgress,
  MacWhisperImportResult,
  MacWhisperScanResult,
} from './importRecords.ts';
import { push, request } from './member.ts';
import type { FolderItem } from './noteRecords.ts';

export type TranscriptFormat = 'txt' | 'srt' | 'md' | 'json';

/** Each asks for the file to write; a cancelled dialog is no success and no error. */
export const exportMembers = {
  /** What its page shows; the notes of one's own or the summary. */
  exportNote: request<(noteId: number, format: 'txt' | 'md', shown: NoteTab) => IpcResult>(),
  exportTranscript: request<(noteId: number, format: TranscriptFormat) => IpcResult>(),
  exportDictionary: request<(words: string[]) => IpcResult & { count?: number }>(),
};

export interface GranolaPreview extends IpcResult {
  fileName?: string;
  total?: number;
  newCount?: number;
  duplicateCount?: number;
  sampleTitles?: string[];
  /** Rows that can only be read in part. */
  rowIssueCount?: number;
  /** The names of those that hold no text, and so are not imported. */
  leftOut?: string[];
}

/** Nothing where no file was picked. */
export interface PickedWordList {
  text?: string;
  /** Names the text that says why it could not be read. */
  messageKey?: string;
}

export const importMembers = {
  pickWordList: request<() => PickedWordList>(),
  granolaImportPickAndPreview: request<() => Partial<GranolaPreview> & { canceled: boolean }>(),
  /** Imports the file that was previewed. */
  granolaImportRun:
    request<
      () => IpcResult & {
        imported?: number;
        skipped?: number;
        /** Where they lie now. */
        folder?: FolderItem | null;
        errors?: Array<{ clientNoteId: string; error: string }>;
      }
    >(),
  macWhisperScan: request<(options?: { detail?: boolean }) => MacWhisperScanResult>(),
  /** A second call joins the import under way. */
  macWhisperImport: request<() => MacWhisperImportResult>(),
  macWhisperImportCancel: request<() => IpcResult & { reason?: string }>(),
  onMacWhisperImportProgress: push<MacWhisperImportProgress>(),
  showFolderInExplorer: request<(folderName: string) => IpcResult>(),
};
