/*
 * Tells a settings form what to ask the user for, given a cloud speech provider's id.
 * `credentialsOf` looks the id up in a fixed table whose entries pair a key page with an ordered
 * list of fields. Providers with a single key get their entry from `oneKey`, while Corti spells
 * out four fields.
 */
import type { SecretStoreKey } from './secretSlots.ts';

/**
 * Three of the Corti settings are named apart because no secret slot has them as its `storeKey`.
 */
export interface ProviderCredentialField {
  /** The setting that holds it. */
  readonly key: SecretStoreKey | 'cortiClientId' | 'cortiEnvironment' | 'cortiTenant';
  readonly input: 'secret' | 'text' | 'select';
  /** Without one the label is `common.apiKey`. */
  readonly labelKey?: string;
  readonly placeholder?: string;
  readonly options?: ReadonlyArray<{ readonly value: string; readonly label: string }>;
}

interface ProviderCredentials {
  /** Where the user makes a key. */
  readonly consoleUrl: string;
  readonly fields: readonly ProviderCredentialField[];
}

/**
 * Sets no `labelKey`, so the field falls back to the common label.
 */
const oneKey = (key: SecretStoreKey, consoleUrl: string): ProviderCredentials => ({
  consoleUrl,
  fields: [{ key, input: 'secret' }],
});

/**
 * Kept under a name because it is both a table entry and the fallback in `credentialsOf`.
 */
const openai = oneKey('openaiApiKey', 'https://platform.openai.com/api-keys');

/** What each cloud speech provider wants to know of the user, in the order it is asked for. */
export const PROVIDER_CREDENTIALS: Readonly<Record<string, ProviderCredentials>> = {
  openai,
  groq: oneKey('groqApiKey', 'https://console.groq.com/keys'),
  xai: oneKey('xaiApiKey', 'https://console.x.ai'),
  mistral: oneKey('mistralApiKey', 'https://console.mistral.ai/api-keys'),
  gemini: oneKey('geminiApiKey', 'https://aistudio.google.com/app/api-keys'),
  corti: {
    consoleUrl: 'https://console.corti.app',
    fields: [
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
    ],
  },
  tinfoil: oneKey('tinfoilApiKey', 'https://dash.tinfoil.sh'),
  deepgram: oneKey('deepgramApiKey', 'https://console.deepgram.com'),
  assemblyai: oneKey('assemblyaiApiKey', 'https://www.assemblyai.com/dashboard/api-keys'),
};

/**
 * An unknown id gets the OpenAI entry. The own-property check matters for an id such as
 * `toString`, which would otherwise find a function inherited from `Object.prototype`.
 */
export const credentialsOf = (provider: string): ProviderCredentials =>
  (Object.hasOwn(PROVIDER_CREDENTIALS, provider) && PROVIDER_CREDENTIALS[provider]) || openai;
