import type { ReasoningPart } from '../engine/parts.ts';

/** A window without any language model. */
export const noReasoning = (): ReasoningPart => ({
  warmUp: () => undefined,
  isAvailable: async () => false,
  refine: async (transcript) => transcript.trim(),
  refineStreamed: async (text) => text,
  cancel: () => undefined,
});
