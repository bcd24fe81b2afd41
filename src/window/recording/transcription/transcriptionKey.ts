import type { Bridge } from '../../../shared/bridge/index.ts';
import { getTranscriptionProvider } from '../../../shared/config/modelRegistry/transcriptionProviders.ts';
import { SECRET_SLOT_BY_STORE_KEY } from '../../../shared/config/secretSlots.ts';
import type { Route, SettingsFields } from '../../settings/index.ts';
import { resolveSavedKey } from '../../speech/resolveSavedKey.ts';
import { transcriptionKeyFieldOf } from '../../speech/transcriptionProviderApiKey.ts';
import type { DictationFailure } from './speechEngine.ts';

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
  const field = transcriptionKeyFieldOf(provider);
  // Its route is refused, which says more than a missing key.
  if (!field) return null;
  const key = await resolveSavedKey(settings[field], SECRET_SLOT_BY_STORE_KEY[field].base, bridge);
  // The user's own endpoint may need none.
  if (!key && provider !== 'custom') {
    const name = getTranscriptionProvider(provider)?.name ?? provider;
    throw missing(`${name} API key not found. Please set your API key`);
  }
  return key || null;
}
