import type { Bridge } from '../../../shared/bridge/index.ts';
import { SECRET_SLOT_BY_STORE_KEY, type SecretStoreKey } from '../../../shared/config/secretSlots.ts';
import type { Route, SettingsFields } from '../../settings/index.ts';
import { resolveSavedKey } from '../../speech/resolveSavedKey.ts';
import type { DictationFailure } from './speechEngine.ts';

interface KeyOfProvider {
  field: SecretStoreKey;
  label: string;
}

const OPENAI: KeyOfProvider = { field: 'openaiApiKey', label: 'OpenAI' };
const TRANSCRIPTION_KEY_SLOTS = new Map<string, KeyOfProvider>(
  Object.entries({
    openai: OPENAI,
    groq: { field: 'groqApiKey', label: 'Groq' },
    xai: { field: 'xaiApiKey', label: 'xAI' },
    mistral: { field: 'mistralApiKey', label: 'Mistral' },
    gemini: { field: 'geminiApiKey', label: 'Gemini' },
    tinfoil: { field: 'tinfoilApiKey', label: 'Tinfoil' },
    custom: { field: 'customTranscriptionApiKey', label: 'Custom' },
  }),
);

function missing(what: string): DictationFailure {
  const error = new Error(`${what} in the Control Panel.`);
  return Object.assign(error, { code: 'API_KEY_MISSING' });
}

/**
 * What stands for the key of the chosen speech provider, or null when none leaves this window. Fails before anything
 * is uploaded when the provider would refuse it for want of a key.
 */
export async function getAPIKey(
  { mode, provider }: Pick<Route, 'mode' | 'provider'>,
  settings: SettingsFields,
  bridge: Pick<Bridge, 'getSecretKeyStatus'>,
): Promise<string | null> {
  if (mode === 'self-hosted') return null;
  if (provider === 'corti') {
    const secret = await resolveSavedKey(settings.cortiClientSecret, 'corti-client-secret', bridge);
    if (settings.cortiClientId.trim() && secret) return null;
    throw missing('Corti credentials not found. Please set your Client ID and Client Secret');
  }
  const { field, label } = TRANSCRIPTION_KEY_SLOTS.get(provider) ?? OPENAI;
  const key = await resolveSavedKey(settings[field], SECRET_SLOT_BY_STORE_KEY[field].base, bridge);
  // The user's own endpoint may need none.
  if (!key && provider !== 'custom') throw missing(`${label} API key not found. Please set your API key`);
  return key || null;
}
