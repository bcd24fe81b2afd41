import type { IpcResult } from '../ipcResult.ts';
import { local, push, request, send } from './member.ts';
import type { NoteItem } from './noteRecords.ts';
import type { LocalTranscriptionProvider } from './speechSettings.ts';

export interface FileTranscriptionOptions {
  engineId?: string;
  provider?: LocalTranscriptionProvider;
  model?: string;
  language?: string;
  /** A cancel names it. */
  requestId?: string;
  [option: string]: unknown;
}

/** The speech settings of one upload. Keys never travel with them. */
export interface UploadTranscriptionConfig {
  useLocalWhisper: boolean;
  localEngineId?: string;
  localTranscriptionProvider: string;
  whisperModel: string;
  parakeetModel: string;
  cohereModel: string;
  cloudTranscriptionProvider: string;
  cloudTranscriptionBaseUrl: string;
  cloudTranscriptionModel: string;
  language: string;
  cortiEnvironment?: string;
  cortiTenant?: string;
  transcriptionMode?: string;
  remoteTranscriptionUrl?: string;
  remoteTranscriptionModel?: string;
}

export interface ProcessUploadOptions {
  filePath: string;
  sourceName: string;
  folderId: number | null;
  /** False lets a better automatic title replace the file's name. */
  preserveTitle: boolean;
  requestId: string;
  diarization: { enabled: boolean; numSpeakers?: number | null };
  transcription: UploadTranscriptionConfig;
}

export interface ProcessUploadResult extends IpcResult {
  note?: NoteItem;
  text?: string;
  durationSeconds?: number;
  /** Speakers were wanted, but the transcript has none. */
  diarizationWarning?: boolean;
}

export interface UploadProgress {
  requestId: string;
  stage: 'decoding' | 'transcribing' | 'diarizing' | 'aligning' | 'saving';
  percent: number;
}

export interface UploadedSegment {
  text: string;
  start: number;
  end?: number;
}

/** Paths count only inside the application's own folders, or where the user picked or dropped the file. */
export const audioFileMembers = {
  selectAudioFile:
    request<
      (options?: { multiple?: boolean }) => { canceled: boolean; filePath?: string; filePaths?: string[] }
    >(),
  getFileSize: request<(filePath: string) => number>(),
  /** Where a dropped file lies; empty for one that the page made itself. The path is approved at the same time. */
  getPathForFile: local<(file: object) => Promise<string>>(),
  transcribeAudioFile:
    request<
      (
        filePath: string,
        options?: FileTranscriptionOptions,
      ) => IpcResult & { text?: string; segments?: UploadedSegment[] }
    >(),
};

/** A file, or the address of one. */
export type UploadSource = string | { name: string; path: string; sizeBytes: number };

export const uploadMembers = {
  /** All that waits for its turn or is being heard. */
  keepUploads: send<[sources: readonly UploadSource[]]>(),
  /** What an earlier page has left so, but for what is still being heard. */
  getKeptUploads: request<() => UploadSource[]>(),
  processUpload: request<(options: ProcessUploadOptions) => ProcessUploadResult>(),
  onUploadProcessingProgress: push<UploadProgress>(),
  /** Stops every job that runs under this id. */
  cancelUploadTranscription: request<(requestId: string) => IpcResult>(),
  /** Keeps the file as the note's audio. */
  attachUploadAudio:
    request<
      (
        noteId: number,
        filePath: string,
        options: { anchorMs: number; engineId?: string; language?: string; segments?: UploadedSegment[] },
      ) => IpcResult & { durationSeconds?: number }
    >(),
};

export const urlDownloadMembers = {
  downloadUrlAudio:
    request<
      (
        url: string,
        downloadId?: string,
      ) =>
        | {
            success: true;
            tempPath: string;
            title: string;
            durationSeconds: number | null;
            sizeBytes: number;
          }
        | { success: false; error: string; code?: string; messageKey?: string }
    >(),
  /** All of them when none is named. */
  cancelUrlDownload: request<(downloadId?: string) => IpcResult>(),
  onUrlDownloadProgress: push<{
    stage: 'resolving' | 'downloading' | 'ready';
    percent: number;
    title?: string;
    downloadId?: string;
  }>(),
  deleteTempFile: request<(filePath: string) => IpcResult>(),
};

/** A spoken draft, kept as a file for as long as it takes to transcribe it. */
export const voiceDraftMembers = {
  saveTempAudio: request<(audio: Uint8Array) => { success: boolean; path: string }>(),
  deleteTempAudio: request<(tempPath: string) => IpcResult>(),
};
