import type { IpcResult } from '../ipcResult.ts';
import type { DictationInputKind, DictationLifecycle } from '../windows/dictationLifecycle.ts';
import { push, request, send, signal } from './member.ts';

/** The service starts and stops the pill's dictation; the pill reports what it does. */
export const dictationMembers = {
  onToggleDictation: signal(),
  onToggleVoiceAgent: signal(),
  onToggleTranslation: signal(),
  onOpenAssistantPanel: signal(),
  onStartDictation: signal(),
  onStopDictation: signal(),
  onPrepareDictation: push<{ inputKind?: DictationInputKind } | undefined>(),
  /** Silently ends a preparation or a recording, never a transcript in processing. */
  onCancelDictationPreparation: signal(),
  /** Ends whatever dictation is active. */
  onCancelDictation: signal(),
  onDictationForceStopped: push<{ reason?: 'timeout' | 'reset' | 'manual' } | undefined>(),
  /** While the screen is locked, what was said goes into the history and nowhere else. */
  onScreenLockChanged: push<boolean>(),
  /** This window keeps the microphone open between recordings, or no longer does. */
  micWarmHoldChanged: send<[active: boolean]>(),
  dictationLifecycleStateChanged: send<[state: DictationLifecycle, inputKind?: DictationInputKind]>(),
  dictationAudioLevelChanged: send<[level: number]>(),
};

/** One named recording pipeline at a time holds the microphone. */
export const recordingLockMembers = {
  acquireRecordingLock:
    request<(pipeline: string) => { success: true } | { success: false; holder: string }>(),
  releaseRecordingLock: request<(pipeline: string) => { success: true }>(),
};

/** A recording lies on the disk from its first sound until its dictation is in the history, so that no crash loses it. */
export const recordingSafeMembers = {
  /** Adds the next piece of what one of its microphones, counted from 0, has heard. */
  keepRecording: request<(startedAt: string, segment: number, piece: Uint8Array) => void>(),
  releaseRecording: send<[startedAt: string]>(),
};

export interface DictationPreviewOptions {
  provider: string;
  model: string;
  language?: string;
  display?: boolean;
}

export interface DictationPreviewStop extends IpcResult {
  /** A live stream delivered the whole text, and the window sent all its audio. */
  streamed?: boolean;
  text?: string;
}

/** The words of a dictation while it is spoken. */
export const dictationPreviewMembers = {
  onPreviewText: push<string>(),
  onPreviewAppend: push<string>(),
  onPreviewHold: push<{ showCleanup: boolean }>(),
  onPreviewResult: push<{ text: string }>(),
  onPreviewHide: signal(),
  startDictationPreview: request<(options: DictationPreviewOptions) => IpcResult>(),
  stopDictationPreview:
    request<(options?: { showCleanup?: boolean; flushed?: boolean }) => DictationPreviewStop>(),
  dismissDictationPreview: request<() => IpcResult>(),
  updateDictationPreview: request<(text: string) => IpcResult>(),
  completeDictationPreview: request<(payload: { text?: string }) => IpcResult>(),
  hideDictationPreview: request<() => IpcResult>(),
  sendDictationPreviewAudio: send<[data: Uint8Array]>({ channel: 'dictation-preview-audio' }),
};
