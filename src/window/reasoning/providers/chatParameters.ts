// Servers that speak "chat completions" agree on little beyond the messages.
import type { ReasoningConfig } from '../../../shared/bridge/reasoningRecords.ts';
import { API_ENDPOINTS } from '../../../shared/config/apiEndpoints.ts';
import { hostMatchesDomain } from '../../../shared/config/urlUtils.ts';
import { getCloudModel, getLocalModel, getOpenAiApiConfig } from '../../speech/modelRegistry.ts';
import type { ProviderContext } from './adapter.ts';
import { bodyTextOf, type JsonPost, postJson } from './exchange.ts';

export const DEFAULT_MAX_TOKENS = 4096;
/** The hidden reasoning of OpenAI's models counts against the limit, and could use up all of a small one. */
const REASONING_MODEL_MIN_TOKENS = 25_000;

interface ChatTarget {
  provider: string;
  model: string;
  baseUrl: string;
}

export function outputLimitOf({ model, baseUrl }: ChatTarget, { maxTokens }: ReasoningConfig): number {
  const isOpenAiReasoner =
    baseUrl === API_ENDPOINTS.OPENAI_BASE && getCloudModel(model)?.supportsTemperature === false;
  return Math.max(maxTokens ?? DEFAULT_MAX_TOKENS, isOpenAiReasoner ? REASONING_MODEL_MIN_TOKENS : 0);
}

/** They always take `max_tokens` and a temperature. */
const PLAIN_PARAM_PROVIDERS = ['local', 'lan', 'groq', 'tinfoil', 'corti', 'orvane'];

/** Services with parameters of their own that users reach as a custom endpoint. */
const ENDPOINT_FAMILIES = { mistral: 'mistral.ai', deepseek: 'deepseek.com', cerebras: 'cerebras.ai' };

export const resolveEndpointFamily = (address: string): string | undefined =>
  Object.entries(ENDPOINT_FAMILIES).find(([, domain]) => hostMatchesDomain(address, domain))?.[0];

interface ModelFamily {
  /** The effort that switches its thinking as far off as it goes. */
  leastEffort?: string;
  cleanupEffort?: string;
  takesNoEffort?: boolean;
}

const REASONING_MODEL_FAMILIES: ReadonlyArray<[part: string, family: ModelFamily]> = [
  ['gpt-oss', { leastEffort: 'low', cleanupEffort: 'low' }],
  ['qwen', { leastEffort: 'none' }],
  ['magistral', { takesNoEffort: true }],
];

const modelFamilyOf = (model: string): ModelFamily =>
  REASONING_MODEL_FAMILIES.find(([part]) => model.toLowerCase().includes(part))?.[1] ?? {};

const NO_THINKING_TEMPLATE = { chat_template_kwargs: { enable_thinking: false } };
const whereItTakesAnEffort = ({ leastEffort }: ModelFamily) =>
  leastEffort ? { reasoning_effort: leastEffort } : {};

const NO_THINKING: Readonly<Record<string, (family: ModelFamily) => object>> = {
  openrouter: () => ({ reasoning: { effort: 'none' } }),
  groq: whereItTakesAnEffort,
  cerebras: whereItTakesAnEffort,
  deepseek: () => ({ thinking: { type: 'disabled' } }),
  mistral: ({ takesNoEffort }) => (takesNoEffort ? {} : { reasoning_effort: 'none' }),
  local: () => ({ think: false, ...NO_THINKING_TEMPLATE }),
  lan: ({ leastEffort = 'none' }) => ({ reasoning: { effort: leastEffort }, ...NO_THINKING_TEMPLATE }),
};

/** A model that the registry does not know may think, so it is asked not to. */
function thinkingParams({ provider, model, baseUrl }: ChatTarget, config: ReasoningConfig): object {
  const cloud = getCloudModel(model);
  const known = cloud ?? getLocalModel(model);
  const mayThink = !known || known.supportsThinking;
  if (!cloud?.disableThinking && !(config.disableThinking && mayThink)) return {};
  const family = modelFamilyOf(model);
  const own = NO_THINKING[resolveEndpointFamily(baseUrl) ?? provider];
  return own ? own(family) : { reasoning_effort: family.leastEffort ?? 'none', ...NO_THINKING_TEMPLATE };
}

export function wordingOf({ provider, model, baseUrl }: ChatTarget) {
  const isPlain = PLAIN_PARAM_PROVIDERS.includes(provider) || resolveEndpointFamily(baseUrl);
  return isPlain
    ? { tokenParam: 'max_tokens', supportsTemperature: true }
    : getOpenAiApiConfig(model, provider);
}

/** A clean-up is to change as little as it can. */
export const temperatureOf = (config: ReasoningConfig): number =>
  config.temperature ?? (config.systemPrompt ? 0.3 : 0);

export function chatCompletionsParams(target: ChatTarget, config: ReasoningConfig): object {
  const { tokenParam, supportsTemperature } = wordingOf(target);
  const { cleanupEffort } = modelFamilyOf(target.model);
  const isCleanup = !config.systemPrompt || config.requireCompleteOutput;
  return {
    model: target.model,
    [tokenParam]: outputLimitOf(target, config),
    ...(supportsTemperature && { temperature: temperatureOf(config) }),
    ...(cleanupEffort && isCleanup && { reasoning_effort: cleanupEffort }),
    ...thinkingParams(target, config),
  };
}

const STRIPPABLE_PARAMS = ['reasoning_effort', 'chat_template_kwargs', 'thinking', 'think', 'temperature'];

const isRefusal = ({ status }: Response) => status === 400 || status === 422;

/** Asks again without the parameters that a server does not know, at most twice, and answers the last response. */
export async function sendWithParamFallback(context: ProviderContext, post: JsonPost, signal: AbortSignal) {
  let { body } = post;
  let response = await postJson(context, post, signal);
  async function againWithout(stripped: string[]): Promise<void> {
    context.log('PARAM_FALLBACK', { endpoint: post.url, status: response.status, stripped });
    body = Object.fromEntries(Object.entries(body).filter(([name]) => !stripped.includes(name)));
    response.body?.cancel().catch(() => undefined);
    response = await postJson(context, { ...post, body }, signal);
  }
  if (isRefusal(response) && 'reasoning' in body) await againWithout(['reasoning']);
  if (!isRefusal(response)) return response;
  const complaint = await bodyTextOf(response.clone());
  const named = STRIPPABLE_PARAMS.filter((name) => name in body && complaint.includes(name));
  if (named.length > 0) await againWithout(named);
  return response;
}
