import type { LocalReasoningResult } from '../../../shared/bridge/reasoningRecords.ts';
import { buildLocalInferenceError } from '../../../shared/reasoning/localInferenceError.ts';
import { thinkingFilterFor } from '../../../shared/reasoning/thinkingTags.ts';
import type { InferenceRequest, ProviderAdapter } from './adapter.ts';
import { cancellationError } from './exchange.ts';

const argumentsOf = ({ userText, model, agentName, config, systemPrompt }: InferenceRequest) =>
  [userText, model, agentName, { ...config, systemPrompt }] as const;

function textOf(result: LocalReasoningResult, signal?: AbortSignal): string {
  if (result.aborted || signal?.aborted) throw cancellationError();
  if (!result.success) throw buildLocalInferenceError(result);
  return result.text ?? '';
}

/** A model on this computer, which the service runs. Loading it takes what it takes, so there is no deadline. */
export const localAdapter: ProviderAdapter = {
  call: async (request) =>
    textOf(await request.context.bridge.processLocalReasoning(...argumentsOf(request))),

  async stream(request, onChunk) {
    const { config, signal, context } = request;
    const requestId = crypto.randomUUID();
    const filter = thinkingFilterFor(config);
    const show = (piece: string) => piece && onChunk(piece);
    const abort = () => context.bridge.abortLocalReasoningStream(requestId).catch(() => undefined);
    const stopListening = context.bridge.onLocalReasoningStreamChunk((chunk) => {
      if (chunk.requestId === requestId && !signal?.aborted) show(filter(chunk.text));
    });
    signal?.addEventListener('abort', abort, { once: true });
    try {
      const result = await context.bridge.processLocalReasoningStream(requestId, ...argumentsOf(request));
      const text = textOf(result, signal);
      show(filter.finish());
      return text;
    } finally {
      stopListening();
      signal?.removeEventListener('abort', abort);
    }
  },
};
