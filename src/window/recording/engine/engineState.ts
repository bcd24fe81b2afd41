import type {
  AudioManagerState,
  DictationTranscriptionResult,
  RecordingError,
  TranslationFallbackNotice,
} from '../types.ts';
import type { Dictation } from './dictation.ts';

/** What the engine tells its dictation session. An absent callback is simply not called. */
export interface AudioManagerCallbacks {
  onStateChange?(state: AudioManagerState): void;
  onError?(error: RecordingError, dictation: Dictation): void;
  onNoAudio?(dictation: Dictation): void;
  onTranscriptionComplete?(result: DictationTranscriptionResult, dictation: Dictation): void;
  /** A live connection has heard more of it. */
  onPartialTranscript?(text: string, dictation: Dictation): void;
  onTranslationFallback?(notice: TranslationFallbackNotice): void;
}

/** The one record that the engine's parts share. */
export interface EngineState extends AudioManagerState {
  /** A start waits for its microphone, so nobody else may open that. */
  isStartInProgress: boolean;
  /** The window has discarded this engine: whatever still waits gives up and lets go. */
  isClosed: boolean;
  callbacks: AudioManagerCallbacks;
}

export const createEngineState = (): EngineState => ({
  isRecording: false,
  isProcessing: false,
  isObeying: false,
  micCaptureStatus: 'inactive',
  isStartInProgress: false,
  isClosed: false,
  callbacks: {},
});

/** Changes what the session sees, and tells it. */
export function changeState(state: EngineState, change: Partial<AudioManagerState>): void {
  const fields = Object.keys(change) as Array<keyof AudioManagerState>;
  if (fields.every((field) => change[field] === state[field])) return;
  Object.assign(state, change);
  const { isRecording, isProcessing, isObeying, micCaptureStatus } = state;
  state.callbacks.onStateChange?.({ isRecording, isProcessing, isObeying, micCaptureStatus });
}
