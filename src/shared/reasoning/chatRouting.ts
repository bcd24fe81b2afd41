/** Providers that are reached with a key of the user's, and the setting that stands for each key. */
export const PROVIDER_KEY_SETTINGS = {
  openai: 'openaiApiKey',
  groq: 'groqApiKey',
  gemini: 'geminiApiKey',
  anthropic: 'anthropicApiKey',
  tinfoil: 'tinfoilApiKey',
  custom: 'cleanupCustomApiKey',
  openrouter: 'openrouterApiKey',
  corti: 'cortiApiKey',
} as const;
export type ByokProvider = keyof typeof PROVIDER_KEY_SETTINGS;

export const isByokProvider = (provider: string): provider is ByokProvider =>
  Object.hasOwn(PROVIDER_KEY_SETTINGS, provider);

export const isCloudChatProvider = (provider: string): provider is ByokProvider | 'orvane' =>
  isByokProvider(provider) || provider === 'orvane';

export type ChatRoute =
  | { kind: 'self-hosted'; baseUrl: string; apiKey: string }
  | { kind: 'provider'; provider: ByokProvider | 'orvane' }
  | { kind: 'local' };

/** A chat goes by its own settings alone, and a server that it names wins over its provider. */
export function resolveChatRoute(chat: {
  provider: string;
  lanUrl?: string;
  customApiKey?: string;
}): ChatRoute {
  const baseUrl = chat.lanUrl?.trim();
  if (baseUrl) return { kind: 'self-hosted', baseUrl, apiKey: chat.customApiKey?.trim() ?? '' };
  return isCloudChatProvider(chat.provider)
    ? { kind: 'provider', provider: chat.provider }
    : { kind: 'local' };
}

const IMAGE_PROVIDERS: ReadonlySet<unknown> = new Set([
  'openai',
  'custom',
  'openrouter',
  'anthropic',
  'gemini',
]);

/** Whether a request to this provider can carry a picture at all. */
export const providerSupportsImages = (provider?: string): boolean => IMAGE_PROVIDERS.has(provider);

/** Older Gemini models cannot search and call tools in one request. */
export const supportsWebSearch = (provider: string, model: string): boolean =>
  provider === 'gemini'
    ? model.includes('gemini-3')
    : model !== '' && (provider === 'openai' || provider === 'anthropic');
