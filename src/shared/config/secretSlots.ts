import { hostOf } from './urlUtils.ts';

export interface SecretSlotDefinition {
  /** Lower-case words joined by hyphens. Forms the placeholder and the save channel. */
  readonly base: string;
  /** The name under which the service keeps the key. */
  readonly env: string;
  readonly get: string;
  readonly save: string;
  /** The windows' settings field that holds the slot's placeholder. */
  readonly storeKey: string;
  /** Belongs to an endpoint the user set up, and goes to no other host. */
  readonly custom: boolean;
  /** Replaces `save-<base>-key`. */
  readonly saveChannel?: string;
}

const slot =
  <Custom extends boolean>(custom: Custom) =>
  <Base extends string, Env extends string, Accessor extends string, StoreKey extends string>(
    base: Base,
    env: Env,
    accessor: Accessor,
    storeKey: StoreKey,
  ) =>
    ({ base, env, get: `get${accessor}`, save: `save${accessor}`, storeKey, custom }) as const;
const providerKey = slot(false);
const endpointKey = slot(true);

/** Of each cloud provider the one key, under the provider's id. */
export const PROVIDER_KEYS = [
  providerKey('openai', 'OPENAI_API_KEY', 'OpenAIKey', 'openaiApiKey'),
  providerKey('anthropic', 'ANTHROPIC_API_KEY', 'AnthropicKey', 'anthropicApiKey'),
  providerKey('gemini', 'GEMINI_API_KEY', 'GeminiKey', 'geminiApiKey'),
  providerKey('groq', 'GROQ_API_KEY', 'GroqKey', 'groqApiKey'),
  providerKey('xai', 'XAI_API_KEY', 'XaiKey', 'xaiApiKey'),
  providerKey('mistral', 'MISTRAL_API_KEY', 'MistralKey', 'mistralApiKey'),
  providerKey('openrouter', 'OPENROUTER_API_KEY', 'OpenrouterKey', 'openrouterApiKey'),
  providerKey('tinfoil', 'TINFOIL_API_KEY', 'TinfoilKey', 'tinfoilApiKey'),
  providerKey('corti', 'CORTI_API_KEY', 'CortiKey', 'cortiApiKey'),
  providerKey('deepgram', 'DEEPGRAM_API_KEY', 'DeepgramKey', 'deepgramApiKey'),
  providerKey('assemblyai', 'ASSEMBLYAI_API_KEY', 'AssemblyAIKey', 'assemblyaiApiKey'),
] as const satisfies readonly SecretSlotDefinition[];

/** Keys whose accessors and channels follow from their row alone. */
export const BYOK_API_KEYS = [
  ...PROVIDER_KEYS,
  endpointKey(
    'note-formatting-custom',
    'NOTE_FORMATTING_CUSTOM_API_KEY',
    'NoteFormattingCustomKey',
    'noteFormattingCustomApiKey',
  ),
  endpointKey(
    'translation-custom',
    'TRANSLATION_CUSTOM_API_KEY',
    'TranslationCustomKey',
    'translationCustomApiKey',
  ),
  endpointKey(
    'dictation-agent-custom',
    'DICTATION_AGENT_CUSTOM_API_KEY',
    'DictationAgentCustomKey',
    'dictationAgentCustomApiKey',
  ),
  endpointKey(
    'dictation-agent-vision-custom',
    'DICTATION_AGENT_VISION_CUSTOM_API_KEY',
    'DictationAgentVisionCustomKey',
    'dictationAgentVisionCustomApiKey',
  ),
  endpointKey(
    'chat-agent-custom',
    'CHAT_AGENT_CUSTOM_API_KEY',
    'ChatAgentCustomKey',
    'chatAgentCustomApiKey',
  ),
] as const satisfies readonly SecretSlotDefinition[];

/** Keys with accessors of their own. */
export const EXTRA_SECRET_SLOTS = [
  endpointKey('cleanup-custom', 'CUSTOM_CLEANUP_API_KEY', 'CleanupCustomKey', 'cleanupCustomApiKey'),
  endpointKey(
    'custom-transcription',
    'CUSTOM_TRANSCRIPTION_API_KEY',
    'CustomTranscriptionKey',
    'customTranscriptionApiKey',
  ),
  {
    ...providerKey('corti-client-secret', 'CORTI_CLIENT_SECRET', 'CortiClientSecret', 'cortiClientSecret'),
    saveChannel: 'save-corti-client-secret',
  },
] as const satisfies readonly SecretSlotDefinition[];

/** Every key the service holds for the windows, which see only its placeholder. */
export const SECRET_SLOTS = [...BYOK_API_KEYS, ...EXTRA_SECRET_SLOTS] as const;

/** Every variable of the service's environment that holds a secret, in the settings file's order. */
export const SECRET_KEYS = [
  ...BYOK_API_KEYS.map((slot) => slot.env),
  'CORTI_CLIENT_ID',
  'CORTI_CLIENT_SECRET',
  'CUSTOM_TRANSCRIPTION_API_KEY',
  'CUSTOM_CLEANUP_API_KEY',
] as const;

export type SecretSlotRow = (typeof SECRET_SLOTS)[number];
export type SecretSlot = SecretSlotRow['base'];
export type SecretStoreKey = SecretSlotRow['storeKey'];

export type KeyedProviderId = (typeof PROVIDER_KEYS)[number]['base'];

export const isKeyedProvider = (provider: string): provider is KeyedProviderId =>
  PROVIDER_KEYS.some(({ base }) => base === provider);

/** The settings field of a cloud provider's key. */
export const keyFieldOf = (provider: string) => PROVIDER_KEYS.find(({ base }) => base === provider)?.storeKey;

export const SECRET_SLOT_BY_BASE = Object.fromEntries(
  SECRET_SLOTS.map((slot) => [slot.base, slot]),
) as Readonly<Record<SecretSlot, SecretSlotRow>>;

/** The slot whose placeholder a settings field holds. */
export const SECRET_SLOT_BY_STORE_KEY = Object.fromEntries(
  SECRET_SLOTS.map((slot) => [slot.storeKey, slot]),
) as Readonly<Record<SecretStoreKey, SecretSlotRow>>;

/** What a window holds in place of a key starts with this; the slot's id follows, and the host that the key is for. */
export const SAVED_KEY_PREFIX = 'orvane-saved-key:';

export const savedKeyPlaceholder = (slot: SecretSlot, host?: string | null): string =>
  `${SAVED_KEY_PREFIX}${slot}${host ? `@${host}` : ''}`;

/** True also for a placeholder of an unknown slot. */
export const isSavedKeyPlaceholder = (value: unknown): value is string =>
  typeof value === 'string' && value.trim().startsWith(SAVED_KEY_PREFIX);

/** The slot that a placeholder names; null for a raw key, an empty text or an unknown slot. */
export function parseSavedKeyPlaceholder(value: unknown): SecretSlot | null {
  if (!isSavedKeyPlaceholder(value)) return null;
  const [base = ''] = value.trim().slice(SAVED_KEY_PREFIX.length).split('@');
  return Object.hasOwn(SECRET_SLOT_BY_BASE, base) ? (base as SecretSlot) : null;
}

/** The one host that a saved key may go to. Undefined for a provider's key, and one that is still to be typed or sent. */
export const hostOfSavedKey = (key: string): string | undefined =>
  isSavedKeyPlaceholder(key) ? key.trim().split('@')[1] : undefined;

/** What of a key goes to an address: nothing where it was entered for another host. */
export function keyForAddress(key: string, address: string): string {
  const host = hostOfSavedKey(key);
  return host === undefined || host === hostOf(address) ? key : '';
}

export const saveChannelOf = (slot: SecretSlotDefinition): string =>
  slot.saveChannel ?? `save-${slot.base}-key`;
