/*
 * Checks that dictation, live meetings and uploads derive their routes consistently from the same
 * settings. Each row changes a few fields of the initial state and lists three expected routes, in
 * the order in which `routesOf` asks for the jobs. The rows cover local models, providers and the
 * user's own server, including what is reported as lacking.
 */
import { expect, it } from 'vitest';
import { jobRoute, type SettingsFields, useSettingsStore } from './index.ts';

/**
 * The change is laid over the complete initial state, so a row names only what differs from a
 * fresh start. The order of the jobs here fixes the order of the expected routes.
 */
const routesOf = (change: Partial<SettingsFields>) => {
  const settings = { ...useSettingsStore.getInitialState(), ...change };
  return (['dictation', 'liveMeeting', 'upload'] as const).map((job) => jobRoute(settings, job));
};
/**
 * Each job has a mode of its own, so changing just `transcriptionMode` would leave meetings and
 * uploads where they were.
 */
const everywhere = (mode: SettingsFields['transcriptionMode']) => ({
  transcriptionMode: mode,
  meetingTranscriptionMode: mode,
  uploadTranscriptionMode: mode,
});
/**
 * The defaults describe a route that can run and needs no address, so a row spells out only a lack
 * or a server.
 */
const route = (mode: string, provider: string, model: string, lacks: string | null = null, address = '') => ({
  mode,
  provider,
  model,
  address,
  lacks,
});
const here = route('local', 'whisper', 'base');
const SERVER = 'http://10.0.0.2:81/v1';

// The first-run row stores the self-hosted mode, yet expects 'providers': its
// `remoteTranscriptionUrl` is empty and its provider is `custom`, so `speechRoute` goes on to the
// provider's fields. The last row has no address either, but its provider is not `custom`, so it
// stays self-hosted and lacks the address. For `deepgram`, uploads return to the local model
// although their mode says 'providers', while both live jobs keep `nova-3`. Choosing the `nvidia`
// family for dictation moves neither meetings nor uploads.
it.each<[string, Partial<SettingsFields>, object[]]>([
  ['nothing', {}, [here, here, here]],
  [
    'a family of local models, and no model of it',
    { localTranscriptionProvider: 'nvidia' },
    [route('local', 'nvidia', 'parakeet-tdt-0.6b-v3'), here, here],
  ],
  [
    'a provider that takes recordings',
    { ...everywhere('providers'), cloudTranscriptionProvider: 'groq', groqApiKey: 'k' },
    [1, 2, 3].map(() => expect.objectContaining({ provider: 'groq', lacks: null })),
  ],
  [
    'a provider whose models differ for live sound and for files, and no key',
    { ...everywhere('providers'), cloudTranscriptionModel: 'gpt-transcribe' },
    ['gpt-transcribe', 'gpt-live-transcribe', 'gpt-transcribe'].map((model) =>
      route('providers', 'openai', model, 'key'),
    ),
  ],
  [
    'a provider that only listens live, also for files',
    {
      ...everywhere('providers'),
      cloudTranscriptionProvider: 'deepgram',
      cloudTranscriptionModel: 'nova-3',
      uploadCloudTranscriptionProvider: 'deepgram',
      deepgramApiKey: 'k',
    },
    [route('providers', 'deepgram', 'nova-3'), route('providers', 'deepgram', 'nova-3'), here],
  ],
  [
    'a server without a key',
    { ...everywhere('self-hosted'), remoteTranscriptionUrl: SERVER, remoteTranscriptionModel: 'ears' },
    [1, 2, 3].map(() => route('self-hosted', '', 'ears', null, SERVER)),
  ],
  [
    'a server with a key, as the first run once stored it',
    {
      ...everywhere('self-hosted'),
      cloudTranscriptionProvider: 'custom',
      cloudTranscriptionBaseUrl: SERVER,
      cloudTranscriptionModel: 'ears',
    },
    [1, 2, 3].map(() => route('providers', 'custom', 'ears', null, SERVER)),
  ],
  [
    'a server without its address',
    everywhere('self-hosted'),
    [1, 2, 3].map(() => route('self-hosted', '', '', 'address')),
  ],
])(
  'goes by one answer in dictations, meetings and uploads for who has chosen %s',
  (_what, change, routes) => {
    // Compares whole routes, so an unexpected address or lack fails too. The row for recordings is
    // looser: it fixes just the provider and that nothing is lacking.
    expect(routesOf(change)).toEqual(routes);
  },
);
