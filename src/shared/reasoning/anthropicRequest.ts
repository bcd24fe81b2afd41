// What Anthropic's Messages interface is sent: by the service for whole replies, by the windows for streamed ones.
import type { ReasoningConfig } from '../bridge/reasoningRecords.ts';
import { API_ENDPOINTS } from '../config/apiEndpoints.ts';
import { cloudProviders } from '../config/modelRegistry/cloudProviders.ts';
import { ANTHROPIC_VERSION } from '../config/providerOrigins.ts';
import { fieldsOf, parseJson, textOf } from '../looseJson.ts';

export const ANTHROPIC_MESSAGES_URL = `${API_ENDPOINTS.ANTHROPIC_BASE}/messages`;

const ANTHROPIC_DEFAULT_MAX_TOKENS = 16_000;
const DEFAULT_TEMPERATURE = 0.3;
const LONGEST_QUOTED_BODY = 500;

export const anthropicHeaders = (key: string) => ({
  'x-api-key': key,
  'anthropic-version': ANTHROPIC_VERSION,
});

const anthropicModel = (model: string) =>
  cloudProviders.find(({ id }) => id === 'anthropic')?.models.find(({ id }) => id === model);

function positive(value: unknown): number | undefined {
  const whole = Math.floor(Number(value));
  return Number.isFinite(whole) && whole > 0 ? whole : undefined;
}

export function buildAnthropicMessagesRequest(text: string, model: string, config: ReasoningConfig) {
  const { systemPrompt, screenContext, maxTokens, temperature = DEFAULT_TEMPERATURE } = config;
  const { maxOutputTokens = Number.POSITIVE_INFINITY, supportsTemperature } = anthropicModel(model) ?? {};
  const picture = screenContext && {
    type: 'image',
    source: { type: 'base64', media_type: screenContext.mediaType, data: screenContext.data },
  };
  return {
    model,
    max_tokens: Math.min(positive(maxTokens) ?? ANTHROPIC_DEFAULT_MAX_TOKENS, maxOutputTokens),
    messages: [{ role: 'user', content: picture ? [{ type: 'text', text }, picture] : text }],
    // The same with every request of a kind, so worth caching.
    ...(systemPrompt?.trim() && {
      system: [{ type: 'text', text: systemPrompt, cache_control: { type: 'ephemeral' } }],
    }),
    ...(supportsTemperature && { temperature }),
  };
}

export function anthropicApiError(status: number, bodyText: string, statusText: string) {
  const body = parseJson(bodyText);
  const error = fieldsOf(fieldsOf(body).error);
  const errorType = textOf(error.type) || null;
  const said = body === undefined ? bodyText.slice(0, LONGEST_QUOTED_BODY) : textOf(error.message);
  const kind = errorType ? `${status} ${errorType}` : status;
  const message = `Anthropic API error (${kind}): ${said || statusText || 'Request failed'}`;
  return Object.assign(new Error(message), { status, errorType });
}
