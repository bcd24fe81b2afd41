import { expect, it } from 'vitest';
import { savedKeyPlaceholder } from '../../../shared/config/secretSlots.ts';
import { type SettingsFields, speechRoute, useSettingsStore } from '../../settings/index.ts';
import { getAPIKey } from './transcriptionKey.ts';

const noKeys: SettingsFields = { ...useSettingsStore.getInitialState(), transcriptionMode: 'providers' };
const groq = savedKeyPlaceholder('groq');

function ask(changes: Partial<SettingsFields>, held: Record<string, boolean> = {}) {
  const settings = { ...noKeys, ...changes };
  return getAPIKey(speechRoute(settings), settings, { getSecretKeyStatus: async () => held as never });
}

it.each<[string, Partial<SettingsFields>, Record<string, boolean>, string | null]>([
  [
    'a server of the user',
    { transcriptionMode: 'self-hosted', remoteTranscriptionUrl: 'http://nas' },
    {},
    null,
  ],
  ['a key in the settings', { cloudTranscriptionProvider: 'groq', groqApiKey: groq }, {}, groq],
  ['a key that only the service knows of', { cloudTranscriptionProvider: 'groq' }, { groq: true }, groq],
  ['an endpoint without a key', { cloudTranscriptionProvider: 'custom' }, {}, null],
  [
    'an account with a secret',
    { cloudTranscriptionProvider: 'corti', cortiClientId: 'me' },
    { 'corti-client-secret': true },
    null,
  ],
])('takes %s', async (_name, settings, held, key) => {
  expect(await ask(settings, held)).toBe(key);
});

it.each([
  ['', 'OpenAI API key not found. Please set your API key in the Control Panel.'],
  ['groq', 'Groq API key not found. Please set your API key in the Control Panel.'],
  ['deepgram', 'Deepgram API key not found. Please set your API key in the Control Panel.'],
  ['corti', 'Corti credentials not found. Please set your Client ID and Client Secret in the Control Panel.'],
])('refuses the provider "%s" without a key', async (cloudTranscriptionProvider, message) => {
  await expect(ask({ cloudTranscriptionProvider })).rejects.toMatchObject({
    message,
    code: 'API_KEY_MISSING',
  });
});
