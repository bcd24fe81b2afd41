/*
 * Feeds settings to the route resolver and compares just the fields that a row names, leaving the
 * rest of the route open. The resolver only works out a route, so no request is sent and the
 * addresses need not exist.
 */
import { expect, it } from 'vitest';
import { API_ENDPOINTS } from '../config/apiEndpoints.ts';
import { resolveTranscriptionRoute, type TranscriptionRouteSettings } from './transcriptionRoute.ts';

const by = (cloudTranscriptionProvider: string, more: TranscriptionRouteSettings = {}) => ({
  cloudTranscriptionProvider,
  ...more,
});
/**
 * The space in the model's name shows that it is escaped, as "my%20model", where Azure takes it
 * into the path as the deployment.
 */
const custom = (cloudTranscriptionBaseUrl: string) =>
  by('custom', { cloudTranscriptionBaseUrl, cloudTranscriptionModel: 'my model' });
const selfHosted = (remoteTranscriptionUrl: string) => ({
  transcriptionMode: 'self-hosted',
  remoteTranscriptionUrl,
});
/**
 * Without a code, a row proves only that the route is an error.
 */
const refused = (code?: string) => ({ transport: 'error', ...(code && { code }) });
const AZURE = 'https://acme.openai.azure.com';
/**
 * An address that already names its deployment must come out unchanged, although the settings name
 * another model.
 */
const PINNED = `${AZURE}/openai/deployments/x/audio/transcriptions?api-version=1`;

// Several rows pin down which setting wins: a self-hosted address beats local Whisper, and a
// custom provider beats a self-hosted mode without an address. Plain http passes for nas.local but
// not for example.org. Groq gets its default because "nova-3" isn't of its family, and xai gets no
// language because "zh" isn't on its list.
it.each<[TranscriptionRouteSettings, object]>([
  [
    {},
    {
      provider: 'openai',
      model: 'gpt-transcribe',
      endpoint: 'https://api.openai.com/v1/audio/transcriptions',
    },
  ],
  [{ useLocalWhisper: true }, { transport: 'local' }],
  [
    { ...selfHosted('http://nas.local/v1/'), useLocalWhisper: true, preferredLanguage: 'pt-BR' },
    {
      endpoint: 'http://nas.local/v1/audio/transcriptions',
      auth: { keyRef: null },
      sizeCapBytes: null,
      language: 'pt',
    },
  ],
  [selfHosted('http://example.org'), refused()],
  [selfHosted(' '), refused()],
  [
    { ...selfHosted(''), ...custom('https://a.example/v1/audio/transcriptions?v=1') },
    { endpoint: 'https://a.example/v1/audio/transcriptions?v=1' },
  ],
  [custom(API_ENDPOINTS.TRANSCRIPTION_BASE), refused('CUSTOM_ENDPOINT_INVALID')],
  [custom('http://example.org'), refused('CUSTOM_ENDPOINT_INVALID')],
  [custom(API_ENDPOINTS.TINFOIL_BASE), refused()],
  [
    custom(AZURE),
    {
      endpoint: `${AZURE}/openai/deployments/my%20model/audio/transcriptions?api-version=2025-03-01-preview`,
      auth: { scheme: 'azure-api-key', keyRef: 'custom' },
    },
  ],
  [custom(PINNED), { endpoint: PINNED }],
  [
    by('groq', { cloudTranscriptionModel: 'nova-3' }),
    { auth: { keyRef: 'groq' }, model: 'whisper-large-v3-turbo' },
  ],
  [
    by('xai', { preferredLanguage: 'zh-CN' }),
    { transport: 'proxied', model: 'grok-stt', language: undefined },
  ],
  [by('corti', { cortiTenant: ' ' }), { language: 'en', cortiEnvironment: 'us', cortiTenant: 'base' }],
  [by('gemini'), { sizeCapBytes: 14_680_064 }],
  [by('deepgram'), refused('STREAMING_ONLY_PROVIDER')],
  [by('nobody'), refused()],
])('routes %j', (settings, route) => {
  expect(resolveTranscriptionRoute({ settings })).toMatchObject(route);
});

it('names the missing key of a provider that only streams, where the caller knows of it', () => {
  // Only an explicit false names the key; left out, as in the table above, it gives
  // STREAMING_ONLY_PROVIDER.
  expect(resolveTranscriptionRoute({ settings: by('assemblyai'), hasProviderKey: false })).toMatchObject(
    refused('API_KEY_MISSING'),
  );
});
