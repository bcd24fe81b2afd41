import {
  ANTHROPIC_MESSAGES_URL,
  anthropicApiError,
  anthropicHeaders,
  buildAnthropicMessagesRequest,
} from '../../../shared/reasoning/anthropicRequest.ts';
import { finishAnthropicReply } from '../../../shared/reasoning/anthropicResponse.ts';
import { resolveByokAccess } from './access.ts';
import type { ProviderAdapter } from './adapter.ts';
import { bodyTextOf, type Open, postJson, requestStream, retryAfterOf, withinDeadline } from './exchange.ts';
import { newStreamState, piecesOf, pump, readAnthropic } from './streamReaders.ts';

export const anthropicAdapter: ProviderAdapter = {
  async call(request) {
    const { userText, model, agentName, systemPrompt, config, context } = request;
    await context.flushKeys();
    const { success, text, error, messageKey, status, errorType } = await withinDeadline(request, () =>
      context.bridge.processAnthropicReasoning(userText, model, agentName, { ...config, systemPrompt }),
    );
    if (!success) throw Object.assign(new Error(error), { messageKey, status, errorType });
    return text ?? '';
  },

  async stream(request, onChunk) {
    const { userText, model, systemPrompt, config, context } = request;
    const { apiKey } = await resolveByokAccess('anthropic', config, context);
    const body = {
      ...buildAnthropicMessagesRequest(userText, model, { ...config, systemPrompt }),
      stream: true,
    };
    const post = { url: ANTHROPIC_MESSAGES_URL, headers: anthropicHeaders(apiKey), body };
    const open: Open = async (signal) => {
      const response = await postJson(context, post, signal);
      if (response.ok) return response;
      const refusal = anthropicApiError(response.status, await bodyTextOf(response), response.statusText);
      throw Object.assign(refusal, retryAfterOf(response));
    };
    const state = newStreamState();
    const text = await requestStream(request, open, (response, signal) =>
      pump(piecesOf(response, readAnthropic, signal, state), onChunk),
    );
    return finishAnthropicReply(text, state.finishReason, config);
  },
};
