/*
 * Turns compact rows into the full catalogue of cloud language models, once, when the module
 * loads. Each `provider` call states the traits that all of a service's models share, then lists
 * only what differs in a row, and the row wins. Whether a service takes pictures is kept apart
 * from whether a model sees them: Gemini has `takesImages`, yet its two Gemma rows carry no
 * `supportsVision`. Order matters for providers and rows alike, since the first model is the
 * default where no `defaultModel` is named. OpenRouter has no rows, so a default picked from this
 * list alone is empty.
 */
import { API_ENDPOINTS } from '../apiEndpoints.ts';
import type { KeyedProviderId } from '../secretSlots.ts';
import { type CloudModelDefinition, type CloudProviderData, descriptionKeyOf } from './modelEntries.ts';

/**
 * A row's fourth element is spread after the shared traits, so it can replace any of them, and a
 * row without one adds nothing. `provider` takes `defaultModel` and `takesImages` out of the
 * shared object first, because they describe the service and would otherwise be copied onto each
 * model. The provider's id goes into the description key, as ids repeat across services: Groq's
 * `openai/gpt-oss-120b` ends in `groq_openai_gpt_oss_120b`, Tinfoil's `gpt-oss-120b` in
 * `tinfoil_gpt_oss_120b`.
 */
type Row = readonly [id: string, name: string, description: string, own?: Partial<CloudModelDefinition>];

/** `shared` holds for all models of a provider, unless a row says otherwise. */
const provider = (
  id: KeyedProviderId,
  name: string,
  baseUrl: string,
  {
    defaultModel,
    takesImages,
    ...shared
  }: Partial<CloudModelDefinition> & Pick<CloudProviderData, 'defaultModel' | 'takesImages'>,
  rows: readonly Row[],
): CloudProviderData => ({
  id,
  name,
  baseUrl,
  ...(defaultModel && { defaultModel }),
  ...(takesImages && { takesImages }),
  models: rows.map(([model, title, description, own]) => ({
    id: model,
    name: title,
    description,
    descriptionKey: descriptionKeyOf('cloud', model, id),
    ...shared,
    ...own,
  })),
});
/**
 * Added row by row for Gemini and Groq, where it belongs to a model, and once among the shared
 * traits for Tinfoil, where it holds for all. A model without it has no such field at all, which
 * reads as undefined, not false.
 */
const thinking = { supportsThinking: true } as const;
/**
 * Lifts the shared `supportsTemperature: false` of Anthropic for single rows: `claude-haiku-4-5`
 * ends up with true, while `claude-sonnet-5` keeps false. A new Anthropic row without it counts as
 * a model that takes no temperature.
 */
const temperature = { supportsTemperature: true } as const;

/** Cloud services that run language models, in the order the pickers show them. */
export const cloudProviders: CloudProviderData[] = [
  provider(
    'openai',
    'OpenAI',
    API_ENDPOINTS.OPENAI_BASE,
    {
      takesImages: true,
      tokenParam: 'max_completion_tokens',
      supportsTemperature: false,
      supportsVision: true,
    },
    [
      ['gpt-6-astra', 'GPT-6 Astra', 'Most capable model'],
      ['gpt-5.6-sol', 'GPT-5.6 Sol', 'Deep reasoning for demanding work'],
      ['gpt-5.6-terra', 'GPT-5.6 Terra', 'Balanced quality and speed'],
      ['gpt-5.6-luna', 'GPT-5.6 Luna', 'Quick and affordable'],
      ['gpt-5.5', 'GPT-5.5', 'Earlier flagship'],
      ['gpt-5.2', 'GPT-5.2', 'Reliable reasoning'],
    ],
  ),
  provider(
    'anthropic',
    'Anthropic',
    API_ENDPOINTS.ANTHROPIC_BASE,
    { takesImages: true, defaultModel: 'claude-sonnet-5', supportsTemperature: false, supportsVision: true },
    [
      ['claude-fable-5-1', 'Claude Fable 5.1', 'Most capable model'],
      ['claude-fable-5', 'Claude Fable 5', 'Top quality for long tasks'],
      ['claude-sonnet-5', 'Claude Sonnet 5', 'Best balance of quality and speed'],
      ['claude-sonnet-4-6', 'Claude Sonnet 4.6', 'Earlier balanced model', temperature],
      ['claude-haiku-4-5', 'Claude Haiku 4.5', 'Fastest', temperature],
      ['claude-opus-5-5', 'Claude Opus 5.5', 'Deep work with great care'],
      ['claude-opus-5', 'Claude Opus 5', 'Careful reasoning'],
      ['claude-opus-4-8', 'Claude Opus 4.8', 'Earlier flagship'],
      ['claude-opus-4-7', 'Claude Opus 4.7', 'Earlier flagship'],
      ['claude-opus-4-6', 'Claude Opus 4.6', 'Earlier flagship', temperature],
    ],
  ),
  provider('gemini', 'Google Gemini', API_ENDPOINTS.GEMINI, { takesImages: true }, [
    ['gemini-3.5-flash', 'Gemini 3.5 Flash', 'Fast and capable', { supportsVision: true, ...thinking }],
    [
      'gemini-3.5-flash-lite',
      'Gemini 3.5 Flash Lite',
      'Fastest, lowest cost',
      { supportsVision: true, ...thinking },
    ],
    ['gemini-3.1-pro-preview', 'Gemini 3.1 Pro', 'Deep reasoning', { supportsVision: true, ...thinking }],
    ['gemini-3.1-flash-lite', 'Gemini 3.1 Flash Lite', 'Earlier low-cost model', { supportsVision: true }],
    ['gemini-3-flash-preview', 'Gemini 3 Flash', 'Earlier fast model', { supportsVision: true, ...thinking }],
    ['gemini-2.5-flash-lite', 'Gemini 2.5 Flash Lite', 'Proven low-cost model', { supportsVision: true }],
    ['gemma-4-31b-it', 'Gemma 4 31B', 'Open model, best of its family'],
    ['gemma-4-26b-a4b-it', 'Gemma 4 26B MoE', 'Open model, quick for its size'],
  ]),
  provider('groq', 'Groq', API_ENDPOINTS.GROQ_BASE, {}, [
    ['openai/gpt-oss-120b', 'GPT-OSS 120B', 'Large open reasoning model at high speed', thinking],
    ['openai/gpt-oss-20b', 'GPT-OSS 20B', 'Smaller open reasoning model', thinking],
  ]),
  provider('openrouter', 'OpenRouter', API_ENDPOINTS.OPENROUTER_BASE, { takesImages: true }, []),
  provider(
    'tinfoil',
    'Tinfoil',
    API_ENDPOINTS.TINFOIL_BASE,
    { defaultModel: 'glm-5-3', tokenParam: 'max_tokens', supportsTemperature: true, ...thinking },
    [
      ['glm-5-3', 'GLM-5.3', 'Private agentic coding model in secure enclaves, 1M context'],
      ['gpt-oss-120b', 'GPT-OSS 120B', 'Private open-weight reasoning model with tool use, 131K context'],
      ['gemma4-31b', 'Gemma 4 31B', 'Private multilingual reasoning model with tool calling, 256K context'],
    ],
  ),
  provider(
    'corti',
    'Corti',
    API_ENDPOINTS.CORTI_MODELS_BASE,
    { tokenParam: 'max_tokens', supportsTemperature: true },
    [
      ['corti-s1-instant', 'Corti S1 Instant', 'Medical model, immediate answers'],
      ['corti-s1', 'Corti S1', 'Medical model, best quality'],
      ['corti-s1-mini-instant', 'Corti S1 Mini Instant', 'Smaller medical model, immediate answers'],
      ['corti-s1-mini', 'Corti S1 Mini', 'Smaller medical model'],
    ],
  ),
];
