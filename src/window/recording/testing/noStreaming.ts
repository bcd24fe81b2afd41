import type { StreamingPart } from '../engine/parts.ts';

/** Every dictation is recorded first and transcribed afterwards. */
export const noStreaming: StreamingPart = {
  streamingFinalText: '',
  streamingPartialText: '',
  shouldUseStreaming: () => false,
  getStreamingProviderName: () => 'openai-realtime',
  warmupStreamingConnection: async () => false,
  startStreamingRecording: async () => false,
  stopStreamingRecording: async () => false,
  cancelStreamingRecording: async () => false,
  requestCancellation: () => undefined,
  replaceStreamingMic: async () => {
    throw new Error('Streaming audio pipeline is unavailable');
  },
  getAudioLevel: () => null,
  close: () => undefined,
};
