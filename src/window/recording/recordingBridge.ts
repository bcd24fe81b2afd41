import type { ScreenContext, SelectionCapture } from './types.ts';

/** What the recording engine asks of the service. */
export interface RecordingBridge {
  captureScreenContext(): Promise<ScreenContext | null>;
  captureSelectedText(options: { probeEditable: boolean }): Promise<SelectionCapture>;
  micWarmHoldChanged(active: boolean): void;
  getSystemDefaultMicrophone(options: { refresh: boolean }): Promise<{ name: string }>;
  startDictationPreview(options: {
    provider: string;
    model: string;
    language?: string;
    display: boolean;
  }): Promise<unknown>;
  sendDictationPreviewAudio(frame: ArrayBuffer): void;
  stopDictationPreview(options: {
    showCleanup: boolean;
    flushed: boolean;
  }): Promise<{ streamed: boolean; text: string }>;
  dismissDictationPreview(): Promise<unknown>;
  mergeAudioSegments(segments: AudioSegmentPayload[]): Promise<SegmentMergeAnswer>;
}

/** One recorded piece on its way to be joined with the others. */
export interface AudioSegmentPayload {
  buffer: ArrayBuffer;
  mimeType: string;
}

export type SegmentMergeAnswer =
  { success: true; buffer: ArrayBuffer; mimeType: string } | { success: false; error?: string };
