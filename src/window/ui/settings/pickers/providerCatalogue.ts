import {
  type KeyedProviderId,
  SECRET_SLOT_BY_BASE,
  type SecretStoreKey,
} from '../../../../shared/config/secretSlots.ts';
import { getSettings } from '../../../settings/index.ts';

export interface ProviderCredentialField {
  /** The setting that holds it. */
  readonly key: SecretStoreKey | 'cortiClientId' | 'cortiEnvironment' | 'cortiTenant';
  readonly input: 'secret' | 'text' | 'select';
  /** Without one the label is `common.apiKey`. */
  readonly labelKey?: string;
  readonly placeholder?: string;
  readonly options?: ReadonlyArray<{ readonly value: string; readonly label: string }>;
}

export interface KeyedProvider {
  id: string;
  name: string;
  /** Where the user makes a key. */
  consoleUrl: string;
  /** The setting that holds the key for its language models. */
  keyField: SecretStoreKey;
  /** What is asked of the user, in this order: more than a key where its speech service wants more. */
  credentials: readonly ProviderCredentialField[];
}

const CORTI_SPEECH_CREDENTIALS: readonly ProviderCredentialField[] = [
  { key: 'cortiClientId', input: 'secret', labelKey: 'transcription.corti.clientId' },
  { key: 'cortiClientSecret', input: 'secret', labelKey: 'transcription.corti.clientSecret' },
  {
    key: 'cortiEnvironment',
    input: 'select',
    labelKey: 'transcription.corti.environment',
    options: [
      { value: 'us', label: 'US' },
      { value: 'eu', label: 'EU' },
    ],
  },
  { key: 'cortiTenant', input: 'text', labelKey: 'transcription.corti.tenant', placeholder: 'base' },
];

/** These two count who sends them a visitor in a way of their own. */
const referred = (url: string) => `${url}?utm_source=referral&utm_campaign=orvane`;

function keyed(
  id: KeyedProviderId,
  name: string,
  consoleUrl: string,
  credentials?: readonly ProviderCredentialField[],
): KeyedProvider {
  const keyField = SECRET_SLOT_BY_BASE[id].storeKey;
  return { id, name, consoleUrl, keyField, credentials: credentials ?? [{ key: keyField, input: 'secret' }] };
}

/** Every provider that takes a key of the user's own, in the order of the models page. */
export const PROVIDER_KEY_CATALOGUE: readonly KeyedProvider[] = [
  keyed('openai', 'OpenAI', 'https://platform.openai.com/api-keys'),
  keyed('groq', 'Groq', 'https://console.groq.com/keys'),
  keyed('deepgram', 'Deepgram', 'https://console.deepgram.com'),
  keyed('anthropic', 'Anthropic', 'https://console.anthropic.com/settings/keys'),
  keyed('gemini', 'Gemini', 'https://aistudio.google.com/app/api-keys'),
  keyed('mistral', 'Mistral', 'https://console.mistral.ai/api-keys'),
  keyed('xai', 'xAI', 'https://console.x.ai'),
  keyed('assemblyai', 'AssemblyAI', 'https://www.assemblyai.com/dashboard/api-keys'),
  keyed('openrouter', 'OpenRouter', 'https://openrouter.ai/keys'),
  keyed('corti', 'Corti', referred('https://console.corti.app'), CORTI_SPEECH_CREDENTIALS),
  keyed('tinfoil', 'Tinfoil', referred('https://dash.tinfoil.sh')),
];

export const keyedProvider = (id: string): KeyedProvider | undefined =>
  PROVIDER_KEY_CATALOGUE.find((provider) => provider.id === id);

export function setCredential(field: ProviderCredentialField['key'], value: string): void {
  const setter = `set${field.charAt(0).toUpperCase()}${field.slice(1)}` as `set${Capitalize<typeof field>}`;
  getSettings()[setter](value);
}
