/*
 * Stands in for the language model in tests: text comes back unrefined, at most trimmed, and
 * reasoning reports itself unavailable.
 */
import type { ReasoningPart } from '../engine/parts.ts';

/** A window without any language model. */
export const noReasoning = (): ReasoningPart => ({
  warmUp: () => undefined,
  isReasoningAvailable: async () => false,
  processTranscriptionCore: async (transcript) => transcript.trim(),
  followReasoningRoute: async (text) => text,
  cancel: () => undefined,
});
