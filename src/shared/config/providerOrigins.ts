import { API_ENDPOINTS, PUBLIC_OPENAI_BASE } from './apiEndpoints.ts';
import type { SecretSlot } from './secretSlots.ts';
import { parseUrl } from './urlUtils.ts';

export const ANTHROPIC_VERSION = '2023-06-01';

/** How a key is written into a request. */
export type KeyScheme = 'bearer' | 'anthropic' | 'google' | 'azure';

interface ProviderOrigin {
  slot: SecretSlot;
  scheme: KeyScheme;
}

const row = (base: string, slot: SecretSlot, scheme: KeyScheme = 'bearer'): [string, ProviderOrigin] => [
  parseUrl(base)?.origin ?? base,
  { slot, scheme },
];

/** Each of these origins gets its provider's stored key, and no other origin ever does. */
export const PROVIDER_ORIGINS: ReadonlyMap<string, ProviderOrigin> = new Map([
  row(API_ENDPOINTS.OPENAI_BASE, 'openai'),
  row(API_ENDPOINTS.TRANSCRIPTION_BASE, 'openai'),
  row(PUBLIC_OPENAI_BASE, 'openai'),
  row(API_ENDPOINTS.ANTHROPIC_BASE, 'anthropic', 'anthropic'),
  row(API_ENDPOINTS.GEMINI, 'gemini', 'google'),
  row(API_ENDPOINTS.GROQ_BASE, 'groq'),
  row(API_ENDPOINTS.XAI_BASE, 'xai'),
  row(API_ENDPOINTS.MISTRAL_BASE, 'mistral'),
  row(API_ENDPOINTS.OPENROUTER_BASE, 'openrouter'),
  row(API_ENDPOINTS.CORTI_MODELS_BASE, 'corti'),
  row(API_ENDPOINTS.TINFOIL_BASE, 'tinfoil'),
]);

export const AUTH_HEADERS: ReadonlySet<string> = new Set([
  'authorization',
  'proxy-authorization',
  'x-api-key',
  'x-goog-api-key',
  'api-key',
  'cookie',
]);

/** What a request offers as keys: its credential headers without their scheme, in order. */
export const credentialsIn = (headers: Iterable<readonly [string, string]>): string[] =>
  [...headers]
    .filter(([name]) => AUTH_HEADERS.has(name.toLowerCase()))
    .map(([, value]) => value.replace(/^(bearer|token)\s+/i, ''));

export function keyHeaders(scheme: KeyScheme, key: string): Record<string, string> {
  return {
    bearer: { authorization: `Bearer ${key}` },
    anthropic: { 'x-api-key': key },
    google: { 'x-goog-api-key': key },
    azure: { 'api-key': key },
  }[scheme];
}
