import type { InferenceMode } from '../../shared/config/inferenceScopes.ts';
import { cloudProviders } from '../../shared/config/modelRegistry/cloudProviders.ts';
import { localProviders } from '../../shared/config/modelRegistry/localProviders.ts';
import type {
  CloudModelDefinition,
  ModelDefinition,
} from '../../shared/config/modelRegistry/modelEntries.ts';
import { isByokProvider, takesAnyModel } from '../../shared/reasoning/chatRouting.ts';
import { i18n } from '../settings/i18n.ts';
import { getSettings } from '../settings/index.ts';

export function getProviderDisplayName(provider: string): string {
  const listed = cloudProviders.find(({ id }) => id === provider)?.name;
  if (listed) return listed;
  if (provider === 'local' || provider === 'custom') return i18n.t(`providerNames.${provider}`);
  return provider === 'orvane' ? 'Orvane Cloud' : provider;
}

const isLocalFamily = (provider: string) => localProviders.some(({ id }) => id === provider);

export function isProviderValidForMode(provider: string, mode: InferenceMode): boolean {
  if (mode === 'local') return isLocalFamily(provider);
  return mode !== 'providers' || isByokProvider(provider);
}

/** OpenRouter puts the vendor before a model's own id. */
export function getCloudModel(model: string, provider?: string): CloudModelDefinition | undefined {
  const found = cloudProviders.flatMap(({ models }) => models).find(({ id }) => id === model);
  if (found || provider !== 'openrouter' || !model.includes('/')) return found;
  return getCloudModel(model.slice(model.lastIndexOf('/') + 1));
}

export const getLocalModel = (model: string): ModelDefinition | undefined =>
  localProviders.flatMap(({ models }) => models).find(({ id }) => id === model);

/** Whose an unlisted model is, told from a part of its id. The first match counts. */
const FAMILIES: ReadonlyArray<[pattern: RegExp, provider: string]> = [
  [/claude/, 'anthropic'],
  [/^(?!.*gemma).*gemini/, 'gemini'],
  [/^(?!.*gpt-oss).*gpt-[45]/, 'openai'],
  [
    /qwen\/|openai\/|llama-3\.1-8b-instant|llama-3\.3-|meta-llama\/llama-4-|groq\/compound|moonshotai\/kimi-k2-/,
    'groq',
  ],
  [/qwen|llama|mistral|lfm2|gemma|gpt-oss-20b-mxfp4/, 'local'],
];

/**
 * The provider that serves a model, going by how dictations are cleaned up where that leaves it open. Empty when nobody
 * is known to: a guess would send the user's text and key to a provider that he did not choose.
 */
export function getModelProvider(model: string): string {
  const { cleanupProvider } = getSettings();
  if (takesAnyModel(cleanupProvider)) return cleanupProvider;
  const listed = cloudProviders.find(({ models }) => models.some(({ id }) => id === model))?.id;
  if (listed) return listed;
  if (getLocalModel(model)) return 'local';
  // Its list can lag behind the provider.
  if (cleanupProvider === 'tinfoil') return 'tinfoil';
  return FAMILIES.find(([pattern]) => pattern.test(model))?.[1] ?? '';
}

/** The families of local models only sort them for the pickers: one server runs them all. */
export function resolveInferenceProvider(configured: string | undefined, model: string): string {
  const provider = configured?.trim() ?? '';
  return isLocalFamily(provider) ? 'local' : provider || getModelProvider(model);
}

export interface OpenAiApiConfig {
  /** What a chat request calls the limit on the reply's length. */
  tokenParam: 'max_tokens' | 'max_completion_tokens';
  supportsTemperature: boolean;
}

/** How a chat request to a model has to be worded. */
export function getOpenAiApiConfig(model: string, provider?: string): OpenAiApiConfig {
  const { tokenParam, supportsTemperature = true } = getCloudModel(model) ?? {};
  if (tokenParam) return { tokenParam, supportsTemperature };
  if (provider === 'openrouter' && model.includes('/')) {
    // It hands the temperature on, and some vendors refuse one.
    const vendors = getCloudModel(model, provider)?.supportsTemperature ?? true;
    return { tokenParam: 'max_tokens', supportsTemperature: vendors };
  }
  if (/^gpt-(3|4o|4-|4$)/.test(model)) return { tokenParam: 'max_tokens', supportsTemperature: true };
  return { tokenParam: 'max_completion_tokens', supportsTemperature: model.startsWith('gpt-4.1') };
}
