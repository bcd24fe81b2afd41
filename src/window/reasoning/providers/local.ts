import { createAbortError } from '../../../shared/async/abortError.ts';
import { delay } from '../../../shared/async/delay.ts';
import { buildLocalInferenceError } from '../../../shared/reasoning/localInferenceError.ts';
import { thinkingFilterFor } from '../../../shared/reasoning/stripThinking.ts';
import type { InferenceRequest, OnChunk, ProviderAdapter } from './adapter.ts';

const BUSY_RETRY_MS = 1000;

async function stream(request: InferenceRequest, onChunk: OnChunk): Promise<string> {
  const { userText, model, agentName, systemPrompt, config, signal } = request;
  const { bridge } = request.context;
  const requestId = crypto.randomUUID();
  const filter = thinkingFilterFor(config);
  const show = (piece: string) => piece && onChunk(piece);
  const abort = () => bridge.abortLocalReasoningStream(requestId).catch(() => undefined);
  const stopListening = bridge.onLocalReasoningStreamChunk((chunk) => {
    if (chunk.requestId === requestId && !signal?.aborted) show(filter(chunk.text));
  });
  signal?.addEventListener('abort', abort, { once: true });
  try {
    const asked = { ...config, systemPrompt };
    const ask = () => bridge.processLocalReasoningStream(requestId, userText, model, agentName, asked);
    const isForNote = config.inferenceScope === 'noteFormatting';
    let result = await ask();
    // It answers one request at a time. Work on a note can wait for its turn, a dictation cannot.
    while (result.code === 'LOCAL_MODEL_BUSY' && isForNote && !signal?.aborted) {
      await delay(BUSY_RETRY_MS);
      if (!signal?.aborted) result = await ask();
    }
    if (result.aborted || signal?.aborted) throw createAbortError();
    if (!result.success) throw buildLocalInferenceError(result);
    show(filter.finish());
    return result.text ?? '';
  } finally {
    stopListening();
    signal?.removeEventListener('abort', abort);
  }
}

/** A model on this computer, which the service runs. Loading it takes what it takes, so there is no deadline. */
export const localAdapter: ProviderAdapter = {
  // Only a stream can be stopped, and a cancelled clean-up would keep the model from the next dictation.
  call: (request) => stream(request, () => undefined),
  stream,
};
