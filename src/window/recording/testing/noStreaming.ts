import type { StreamingPart } from '../engine/parts.ts';

/** Every dictation is recorded first and transcribed afterwards. */
export const noStreaming: StreamingPart = {
  finalText: '',
  partialText: '',
  shouldUse: () => false,
  getProviderName: () => 'openai-realtime',
  warmUp: async () => false,
  start: async () => false,
  stop: async () => false,
  cancel: async () => false,
  requestCancellation: () => undefined,
  replaceMic: async () => {
    throw new Error('Streaming audio pipeline is unavailable');
  },
  getAudioLevel: () => null,
  close: () => undefined,
};
