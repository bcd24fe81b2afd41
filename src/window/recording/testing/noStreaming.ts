import type { StreamingPart } from '../engine/parts.ts';

/** Every dictation is recorded first and transcribed afterwards. */
export const noStreaming: StreamingPart = {
  shouldUseStreaming: () => false,
  getStreamingProviderName: () => 'openai-realtime',
  warmupStreamingConnection: async () => false,
  open: async () => {
    throw new Error('Streaming audio pipeline is unavailable');
  },
  close: () => undefined,
};
