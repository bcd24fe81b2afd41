import type { AudioManagerCallbacks, AudioManagerState } from '../types.ts';

/** The one record that the engine's parts share. */
export interface EngineState extends AudioManagerState {
  /** A start of either kind runs, so nobody else may open the microphone. */
  isStartInProgress: boolean;
  /** The window has discarded this engine: whatever still waits gives up and lets go. */
  isClosed: boolean;
  callbacks: AudioManagerCallbacks;
}

export const createEngineState = (): EngineState => ({
  isRecording: false,
  isProcessing: false,
  isStreaming: false,
  isStreamingStartInProgress: false,
  isFinalizingStreaming: false,
  micCaptureStatus: 'inactive',
  isStartInProgress: false,
  isClosed: false,
  callbacks: {},
});

/** A dictation is under way, from its first recorded sound to its delivered text. */
export const isBusy = (state: AudioManagerState): boolean =>
  state.isRecording || state.isProcessing || state.isStreaming || state.isFinalizingStreaming;
