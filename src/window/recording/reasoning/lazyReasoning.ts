import { logger } from '../../logger.ts';
import { getAgentName, getSettings } from '../../settings/index.ts';
import type { EngineCore, ReasoningPart } from '../engine/parts.ts';

type Core = Pick<EngineCore, 'state'>;

async function loadReasoningStep(core: Core): Promise<ReasoningPart> {
  const [{ ReasoningStep }, { reasoningService }] = await Promise.all([
    import('./reasoningStep.ts'),
    import('../../reasoning/reasoning.ts'),
  ]);
  return new ReasoningStep({ ...core, models: reasoningService, getSettings, getAgentName, logger });
}

/** The pill starts without any of it; it is loaded while the user speaks the first dictation. */
export function createLazyReasoning(core: Core): ReasoningPart {
  let step: Promise<ReasoningPart> | undefined;
  const loaded = () => (step ??= loadReasoningStep(core));
  return {
    warmUp: () => void loaded().then((reasoning) => reasoning.warmUp()),
    isReasoningAvailable: async () => (await loaded()).isReasoningAvailable(),
    processTranscriptionCore: async (...dictation) => (await loaded()).processTranscriptionCore(...dictation),
    followReasoningRoute: async (...dictation) => (await loaded()).followReasoningRoute(...dictation),
    cancel: () => void step?.then((reasoning) => reasoning.cancel()),
  };
}
