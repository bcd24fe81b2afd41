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

type CatalogueRow = Pick<KeyedProvider, 'name' | 'consoleUrl'> & Partial<KeyedProvider>;

/** In the order of the models page. */
const ROWS: Readonly<Record<KeyedProviderId, CatalogueRow>> = {
  openai: { name: 'OpenAI', consoleUrl: 'https://platform.openai.com/api-keys' },
  groq: { name: 'Groq', consoleUrl: 'https://console.groq.com/keys' },
  deepgram: { name: 'Deepgram', consoleUrl: 'https://console.deepgram.com' },
  anthropic: { name: 'Anthropic', consoleUrl: 'https://console.anthropic.com/settings/keys' },
  gemini: { name: 'Gemini', consoleUrl: 'https://aistudio.google.com/app/api-keys' },
  mistral: { name: 'Mistral', consoleUrl: 'https://console.mistral.ai/api-keys' },
  xai: { name: 'xAI', consoleUrl: 'https://console.x.ai' },
  assemblyai: { name: 'AssemblyAI', consoleUrl: 'https://www.assemblyai.com/dashboard/api-keys' },
  openrouter: { name: 'OpenRouter', consoleUrl: 'https://openrouter.ai/keys' },
  corti: {
    name: 'Corti',
    consoleUrl: referred('https://console.corti.app'),
    credentials: CORTI_SPEECH_CREDENTIALS,
  },
  tinfoil: { name: 'Tinfoil', consoleUrl: referred('https://dash.tinfoil.sh') },
};

/** Every provider that takes a key of the user's own. */
export const PROVIDER_KEY_CATALOGUE: readonly KeyedProvider[] = Object.entries(ROWS).map(([id, row]) => {
  const keyField = SECRET_SLOT_BY_BASE[id as KeyedProviderId].storeKey;
  return { id, keyField, credentials: [{ key: keyField, input: 'secret' }], ...row };
});

export const keyedProvider = (id: string): KeyedProvider | undefined =>
  PROVIDER_KEY_CATALOGUE.find((provider) => provider.id === id);

export function setCredential(field: ProviderCredentialField['key'], value: string): void {
  const setter = `set${field.charAt(0).toUpperCase()}${field.slice(1)}` as `set${Capitalize<typeof field>}`;
  getSettings()[setter](value);
}
