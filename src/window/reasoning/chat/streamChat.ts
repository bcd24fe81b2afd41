import { httpError } from '../../../shared/async/apiRetryStrategy.ts';
import { codedError } from '../../../shared/codedError.ts';
import { fieldsOf, parseJson } from '../../../shared/looseJson.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import { classifyNetworkError } from '../../../shared/networkErrors.ts';
import { outOfCreditDetails } from '../../../shared/outOfCredit.ts';
import { type ChatRoute, resolveChatRoute } from '../../../shared/reasoning/chatRouting.ts';
import { getLlmRequestTimeoutSeconds } from '../../../shared/reasoning/llmRequestTimeout.ts';
import { buildLocalInferenceError } from '../../../shared/reasoning/localInferenceError.ts';
import { mapOrvaneCloudError } from '../../../shared/reasoning/orvaneCloud.ts';
import { extractApiErrorMessage } from '../../../shared/reasoning/replyErrors.ts';
import { getCloudModel, getLocalModel } from '../../speech/modelRegistry.ts';
import {
  type ProviderAccess,
  resolveByokAccess,
  resolveLanAccess,
  resolveOrvaneAccess,
} from '../providers/access.ts';
import type { ProviderContext } from '../providers/adapter.ts';
import { bodyTextOf } from '../providers/exchange.ts';
import { type SilenceLimits, unlessSilent } from '../providers/unlessSilent.ts';
import type { ChatEvent, ChatRequest } from './chatRecords.ts';

/** A long note takes a slow computer so long to read before it writes the first word, or a model to think about. */
const SLOW_SECONDS = 300;

function silenceLimitsOf({ provider, model, config }: ChatRequest): SilenceLimits {
  const seconds = getLlmRequestTimeoutSeconds({ streaming: true });
  const { supportsThinking, supportsTemperature } = getCloudModel(model) ?? {};
  const thinks = config.disableThinking !== true && (supportsThinking || supportsTemperature === false);
  return {
    beforeAnswer: provider === 'local' || provider === 'lan' ? SLOW_SECONDS : seconds,
    within: provider === 'local' || thinks ? SLOW_SECONDS : seconds,
  };
}

/** The client kit would ask an empty account again and again. */
const unlessEmpty =
  (send: typeof fetch): typeof fetch =>
  async (...request) => {
    const response = await send(...request);
    const details = !response.ok && outOfCreditDetails(response.status, await bodyTextOf(response.clone()));
    if (details) throw codedError('The account has no credit left', details);
    return response;
  };

async function accessOf(
  route: ChatRoute,
  request: ChatRequest,
  context: ProviderContext,
): Promise<ProviderAccess> {
  if (route.kind === 'self-hosted') return resolveLanAccess(request.config, context);
  if (route.kind === 'provider') {
    const { provider } = route;
    return provider === 'orvane'
      ? resolveOrvaneAccess(context)
      : resolveByokAccess(provider, request.config, context);
  }
  const { port, ...failure } = await context.bridge.llamaServerStart(request.model);
  if (!port) throw buildLocalInferenceError({ error: 'Failed to start local model server', ...failure });
  return { baseUrl: `http://127.0.0.1:${port}/v1`, apiKey: '' };
}

/** The client kit counts its attempts instead of repeating a refusal, and cannot read every one. */
function inProvidersWords(failure: unknown): unknown {
  const { lastError = failure } = fieldsOf(failure);
  const { status: ownStatus, statusCode: status = ownStatus, responseBody, cause } = fieldsOf(lastError);
  const body = typeof responseBody === 'string' ? parseJson(responseBody) : responseBody;
  if (typeof status !== 'number') return lastError;
  // No refusal: the answer broke off before its first event
  if (status === 200 && cause) return cause;
  // A gateway's page says nothing to anybody
  const said = extractApiErrorMessage(body, '<');
  if (status >= 500 && said.startsWith('<'))
    return codedError(`API error: ${status}`, { messageKey: 'reasoning.errors.providerDown' });
  return ownStatus ? lastError : httpError(said === '<' ? `API error: ${status}` : said, status);
}

const OVERFLOW = /\((\d+) tokens\) exceeds the available context size \((\d+) tokens\)/;

function explainedLocally(failure: unknown, modelName: string): unknown {
  // No network lies between: the model's server has died.
  if (classifyNetworkError(failure))
    return buildLocalInferenceError({ code: 'INFERENCE_FAILED', error: messageOf(failure) });
  const said = inProvidersWords(failure);
  const [error, neededTokens, maxContextTokens] = OVERFLOW.exec(messageOf(said)) ?? [];
  if (!error) return said;
  const details = {
    modelName,
    neededTokens: Number(neededTokens),
    maxContextTokens: Number(maxContextTokens),
  };
  return buildLocalInferenceError({ code: 'CONTEXT_TOO_LARGE', error, details });
}

function explained(failure: unknown, { provider, model }: ChatRequest): unknown {
  if (provider === 'orvane') return mapOrvaneCloudError(failure);
  return provider === 'local'
    ? explainedLocally(failure, getLocalModel(model)?.name ?? model)
    : inProvidersWords(failure);
}

export async function* streamChat(
  given: ChatRequest,
  context: ProviderContext,
  stop: AbortSignal,
): AsyncGenerator<ChatEvent> {
  const route = resolveChatRoute({ ...given.config, provider: given.provider });
  const provider = route.kind === 'provider' ? route.provider : route.kind === 'local' ? 'local' : 'lan';
  const request = { ...given, provider, model: given.model.trim() || 'default' };
  const toolCount = request.tools?.length ?? 0;
  try {
    const access = await accessOf(route, request, context);
    stop.throwIfAborted();
    context.log('AGENT_STREAM_REQUEST', {
      provider,
      model: request.model,
      toolCount,
      turns: request.turns.length,
    });
    const { kitChat } = await import('./kitChat.ts');
    const send = unlessSilent(context.fetch, silenceLimitsOf(request));
    yield* kitChat(
      request,
      access,
      { ...context, fetch: provider === 'orvane' ? send : unlessEmpty(send) },
      stop,
    );
  } catch (failure) {
    if (!stop.aborted) throw explained(failure, request);
  }
  if (stop.aborted) yield { type: 'stopped' };
}
