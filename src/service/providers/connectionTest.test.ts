import { beforeEach, expect, it } from 'vitest';
import { AZURE_HOST, CORTI_CLIENT_ID, CUSTOM_HOST, KEYS } from '../../../tests/servers/providers/accounts.ts';
import { refusal } from '../../../tests/servers/providers/routes.ts';
import type {
  ProviderConnectionResult,
  ProviderConnectionSettings,
} from '../../shared/bridge/cloudSpeech.ts';
import { savedKeyPlaceholder } from '../../shared/config/secretSlots.ts';
import { startProvidersWithKeys, withProviderServer } from './testing/providersTestBed.ts';

const server = withProviderServer();
beforeEach(() => {
  server().world.models = ['listed'];
});

async function outcomeOf(form: Partial<ProviderConnectionSettings>): Promise<string> {
  const { call } = await startProvidersWithKeys();
  const result = (await call('testProviderConnection', {
    scope: 'reasoning',
    ...form,
  })) as ProviderConnectionResult;
  return result.errorCode ?? 'passed';
}

it.each([
  'openai',
  'groq',
  'xai',
  'mistral',
  'anthropic',
  'gemini',
  'openrouter',
  'corti',
  'tinfoil',
  'deepgram',
  'assemblyai',
] as const)('passes the stored key of %s and no wrong one', async (provider) => {
  expect(await outcomeOf({ provider, model: 'listed', apiKey: savedKeyPlaceholder(provider) })).toBe(
    'passed',
  );
  expect(await outcomeOf({ provider, model: 'listed', apiKey: 'wrong' })).toBe('credentialsRejected');
  // Where the list is public, a chat without messages is sent on purpose.
  expect(server().world.complaints.splice(0)).toHaveLength(
    ['openrouter', 'tinfoil'].includes(provider) ? 1 : 0,
  );
});

it.each(['gemini', 'anthropic'] as const)('finds a model of %s behind the first page', async (provider) => {
  server().world.models = [...Array.from({ length: 70 }, (_, index) => `other-${index}`), 'listed'];
  expect(await outcomeOf({ provider, model: 'listed', apiKey: savedKeyPlaceholder(provider) })).toBe(
    'passed',
  );
});

const corti = { provider: 'corti', scope: 'transcription', clientId: CORTI_CLIENT_ID } as const;
const custom = { provider: 'custom', baseUrl: CUSTOM_HOST };

it.each<[Partial<ProviderConnectionSettings>, string]>([
  [{ provider: 'other' }, 'unsupportedProvider'],
  [{ provider: 'anthropic' }, 'apiKeyRequired'],
  [{ provider: 'groq', apiKey: savedKeyPlaceholder('openai') }, 'apiKeyRequired'],
  [{ provider: 'groq', apiKey: `\u200b${KEYS.groq}\n`, model: 'listed' }, 'passed'],
  [{ provider: 'groq', apiKey: KEYS.groq, model: 'retired' }, 'modelNotFound'],
  [{ provider: 'custom', baseUrl: ' ' }, 'endpointRequired'],
  [{ provider: 'custom', baseUrl: 'ftp://example.org' }, 'invalidUrl'],
  [{ provider: 'custom', baseUrl: 'http://example.org' }, 'httpsRequired'],
  [{ provider: 'custom', baseUrl: 'http://127.0.0.1:1' }, 'network'],
  [{ ...custom, apiKey: savedKeyPlaceholder('custom-transcription'), model: 'models/listed' }, 'passed'],
  [{ ...custom, apiKey: savedKeyPlaceholder('custom-transcription'), model: 'other' }, 'modelNotFound'],
  [
    {
      provider: 'custom',
      baseUrl: `https://${AZURE_HOST}/openai/v1`,
      apiKey: savedKeyPlaceholder('custom-transcription'),
    },
    'passed',
  ],
  [{ ...corti, clientSecret: savedKeyPlaceholder('corti-client-secret') }, 'passed'],
  [{ ...corti, clientSecret: 'edited' }, 'credentialsRejected'],
  [{ ...corti, tenant: '../other' }, 'credentialsRejected'],
])('answers %j with %s', async (form, outcome) => {
  expect(await outcomeOf(form)).toBe(outcome);
});

it('finds out how a server at home is spoken to, but tells no key to find out', async () => {
  const { call } = await startProvidersWithKeys();
  const { host, origin } = new URL(server().localUrl);
  const form = { scope: 'transcription', provider: 'custom', baseUrl: host, model: 'listed' };
  expect(await call('testProviderConnection', form)).toEqual({ success: true, baseUrl: `${origin}/v1` });
  expect(await outcomeOf({ ...form, scope: 'transcription', apiKey: 'typed' })).toBe('network');
});

it("never tries a provider's key at an address that was typed", async () => {
  await outcomeOf({ ...custom, apiKey: savedKeyPlaceholder('openai') });
  expect(server().requests.map(({ headers }) => headers.get('authorization'))).toEqual([null, null]);
});

it("lists Tinfoil's chat models once for all who ask, and leaves it alone after a failure", async () => {
  const { call } = await startProvidersWithKeys();
  const [models] = await Promise.all([call('getTinfoilChatModels'), call('getTinfoilChatModels')]);
  expect(models).toEqual([{ id: 'listed', name: 'listed', description: '', supportsThinking: false }]);
  server().answerNext(/tinfoil/, () => refusal(503, 'down'));
  await expect(call('getTinfoilChatModels')).rejects.toThrow('Tinfoil models request failed: 503');
  await expect(call('getTinfoilChatModels')).rejects.toThrow('Tinfoil models unavailable');
  expect(server().requests).toHaveLength(2);
});
