import {
  credentialsOf,
  PROVIDER_CREDENTIALS,
  type ProviderCredentialField,
} from '../../../../shared/config/providerCredentials.ts';
import type { SecretStoreKey } from '../../../../shared/config/secretSlots.ts';
import { getSettings } from '../../../settings/index.ts';

/** These two count who sends them a visitor in a way of their own. */
const referred = (url: string) => `${url}?utm_source=referral&utm_campaign=orvane`;

export interface KeyedProvider {
  id: string;
  name: string;
  /** The setting that holds the key for its language models. */
  keyField: SecretStoreKey;
  /** Where the user makes a key. */
  consoleUrl: string;
}

const keyed = (
  id: string,
  name: string,
  keyField: SecretStoreKey,
  consoleUrl = credentialsOf(id).consoleUrl,
): KeyedProvider => ({ id, name, keyField, consoleUrl });

/** Every provider that takes a key of the user's own, in the order of the models page. */
export const PROVIDER_KEY_CATALOGUE: readonly KeyedProvider[] = [
  keyed('openai', 'OpenAI', 'openaiApiKey'),
  keyed('groq', 'Groq', 'groqApiKey'),
  keyed('deepgram', 'Deepgram', 'deepgramApiKey'),
  keyed('anthropic', 'Anthropic', 'anthropicApiKey', 'https://console.anthropic.com/settings/keys'),
  keyed('gemini', 'Gemini', 'geminiApiKey'),
  keyed('mistral', 'Mistral', 'mistralApiKey'),
  keyed('xai', 'xAI', 'xaiApiKey'),
  keyed('assemblyai', 'AssemblyAI', 'assemblyaiApiKey'),
  keyed('openrouter', 'OpenRouter', 'openrouterApiKey', 'https://openrouter.ai/keys'),
  keyed('corti', 'Corti', 'cortiApiKey', referred(credentialsOf('corti').consoleUrl)),
  keyed('tinfoil', 'Tinfoil', 'tinfoilApiKey', referred(credentialsOf('tinfoil').consoleUrl)),
];

export const keyedProvider = (id: string): KeyedProvider | undefined =>
  PROVIDER_KEY_CATALOGUE.find((provider) => provider.id === id);

/** What is asked of the user for a provider: more than a key where its speech service wants more. */
export const credentialFieldsOf = ({ id, keyField }: KeyedProvider): readonly ProviderCredentialField[] =>
  (Object.hasOwn(PROVIDER_CREDENTIALS, id) && PROVIDER_CREDENTIALS[id]?.fields) || [
    { key: keyField, input: 'secret' },
  ];

export function setCredential(field: ProviderCredentialField['key'], value: string): void {
  const setter = `set${field.charAt(0).toUpperCase()}${field.slice(1)}` as `set${Capitalize<typeof field>}`;
  getSettings()[setter](value);
}
