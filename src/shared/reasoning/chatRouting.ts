import { cloudProviders } from '../config/modelRegistry/cloudProviders.ts';
import type { KeyedProviderId } from '../config/secretSlots.ts';

const rowOf = (provider?: string) => cloudProviders.find(({ id }) => id === provider);

/** Reached with a key of the user's: a provider of the registry, or an address of his own. */
export type ByokProvider = KeyedProviderId | 'custom';

export const isByokProvider = (provider: string): provider is ByokProvider =>
  provider === 'custom' || rowOf(provider) !== undefined;

/** Where no list says which models there are, any name may be one. */
export const takesAnyModel = (provider: string): boolean =>
  provider === 'custom' || rowOf(provider)?.models.length === 0;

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

/** Whether a request to this provider can carry a picture at all. */
export const providerSupportsImages = (provider?: string): boolean =>
  provider === 'custom' || rowOf(provider)?.takesImages === true;

/** Older Gemini models cannot search and call tools in one request. */
export const supportsWebSearch = (provider: string, model: string): boolean =>
  provider === 'gemini'
    ? model.includes('gemini-3')
    : model !== '' && (provider === 'openai' || provider === 'anthropic');
