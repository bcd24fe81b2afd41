import type { AudioManagerState } from '../types.ts';

type DictationReadinessState = Partial<Omit<AudioManagerState, 'micCaptureStatus'>>;

export const canStartDictation = (state: DictationReadinessState | null | undefined): boolean =>
  !!state &&
  !state.isRecording &&
  !state.isProcessing &&
  !state.isStreaming &&
  !state.isStreamingStartInProgress &&
  !state.isFinalizingStreaming;
