import type { ReasoningConfig } from '../../../shared/bridge/reasoningRecords.ts';
import { type Endpoint, endpointOf } from './scopeInference.ts';

/** What every request about a note adds to its options; takes `selectResolvedNoteFormatting`'s answer. */
export const buildNoteFormattingOverrides = (selection: Endpoint): ReasoningConfig => ({
  inferenceScope: 'noteFormatting',
  ...endpointOf(selection),
});
