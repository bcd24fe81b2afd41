/*
 * Runs the bulk actions on settings opened for the test and reads the outcome from their state, or
 * from the calls that reached the fake service. The cases cover the model remembered for each job
 * and provider, dictionary changes that are shown first and stored later, one choice copied to all
 * scopes, and API keys.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { codedError } from '../../shared/codedError.ts';
import { openSettings } from './testing/testSettings.ts';

test('each job remembers the model it used with a provider', () => {
  const { settings } = openSettings();
  const { state } = settings;
  state.switchCloudTranscriptionProvider('dictation', 'groq');
  expect(settings.state.cloudTranscriptionModel).toBe('whisper-large-v3');
  // Going back first writes down the model of 'groq' and then finds the one of 'openai', which the
  // first switch had put under 'dictation:openai'.
  state.switchCloudTranscriptionProvider('dictation', 'openai');
  expect(settings.state).toMatchObject({
    cloudTranscriptionProvider: 'openai',
    cloudTranscriptionModel: 'gpt-live-transcribe',
    transcriptionModelByProvider: {
      'dictation:openai': 'gpt-live-transcribe',
      'dictation:groq': 'whisper-large-v3',
    },
  });
});

// The job matters as much as the provider: 'openai' gives a meeting 'gpt-live-transcribe' but an
// upload 'gpt-transcribe'.
test.each([
  ['meeting', 'groq', 'whisper-large-v3'],
  ['meeting', 'openai', 'gpt-live-transcribe'],
  ['upload', 'openai', 'gpt-transcribe'],
] as const)('a %s that moves to %s starts with a model fit for it', (job, provider, model) => {
  const { settings } = openSettings({ cloudTranscriptionProvider: 'mistral' });
  settings.state.switchCloudTranscriptionProvider(job, provider);
  expect(settings.state[`${job}CloudTranscriptionModel`]).toBe(model);
});

test('a word added in another spelling replaces the old one, and the list of the database wins', async () => {
  const { settings, service } = openSettings(
    { customDictionary: '["orvane","Ada","bert"]' },
    {
      applyDictionaryChanges: () => ({ success: true, added: 1, removed: 1 }),
      getDictionary: () => ['Ada', 'Orvane', 'Zoe'],
    },
  );
  settings.state.updateCustomDictionary({ add: ['Orvane'], remove: ['BERT'] });
  // This holds before the service has answered. 'orvane' gives way to the added 'Orvane', which
  // goes to the end, and 'bert' falls to 'BERT' because case is ignored. 'Zoe' comes only with the
  // list of the database.
  expect(settings.state.customDictionary).toEqual(['Ada', 'Orvane']);
  await vi.waitFor(() => expect(settings.state.customDictionary).toEqual(['Ada', 'Orvane', 'Zoe']));
  expect(service.calls).toEqual([
    ['applyDictionaryChanges', { add: ['Orvane'], remove: ['BERT'] }],
    ['getDictionary'],
  ]);
});

test('a word is sent until the database takes it, and the next change only then', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const words: unknown[] = [];
  let isFull = true;
  const { settings } = openSettings(
    {},
    {
      applyDictionaryChanges({ add = [], remove = [] }) {
        // Thrown before the push, so a failed try leaves no trace in `words`.
        if (isFull) throw codedError('database or disk is full', { code: 'SQLITE_FULL' });
        words.push({ add, remove });
        return { success: true, added: add.length, removed: remove.length };
      },
      getDictionary: () => [],
    },
  );
  settings.state.updateCustomDictionary({ add: ['Ada'] });
  // Given while the first change is still being tried. Were it to overtake that one, 'Ada' would
  // be left in the dictionary.
  settings.state.updateCustomDictionary({ remove: ['Ada'] });
  // Twenty seconds of failed tries must not make it give up, and three more seconds with free
  // space must be enough for both changes.
  await vi.advanceTimersByTimeAsync(20_000);
  isFull = false;
  await vi.advanceTimersByTimeAsync(3000);
  expect(words).toEqual([
    { add: ['Ada'], remove: [] },
    { add: [], remove: ['Ada'] },
  ]);
});

test('one choice of speech recognition for all jobs leaves their local models alone', () => {
  const { settings } = openSettings({ meetingWhisperModel: 'turbo' });
  // Without local Whisper, and with a provider other than 'custom', the mode is 'providers' for
  // all three jobs. The Whisper model of meetings is not among the settings that are copied, so
  // 'turbo' stays.
  settings.state.setCloudTranscriptionForAllScopes({
    useLocalWhisper: false,
    cloudTranscriptionProvider: 'groq',
    cloudTranscriptionModel: 'whisper-large-v3',
  });
  expect(settings.state).toMatchObject({
    transcriptionMode: 'providers',
    meetingTranscriptionMode: 'providers',
    uploadTranscriptionMode: 'providers',
    meetingUseLocalWhisper: false,
    meetingCloudTranscriptionProvider: 'groq',
    uploadCloudTranscriptionModel: 'whisper-large-v3',
    meetingWhisperModel: 'turbo',
    transcriptionModelByProvider: { 'upload:groq': 'whisper-large-v3' },
  });
});

// In the first row 'local' becomes the mode but is not stored as the clean-up's cloud mode, which
// stays 'byok', and the chat agent ends up without a provider. In the second row the provider
// 'custom' leads to the mode 'self-hosted'.
test.each([
  [
    { cleanupCloudMode: 'local', cleanupModel: 'qwen' },
    { mode: 'local', provider: '', cloudMode: 'byok' },
  ],
  [
    { cleanupCloudMode: 'byok', cleanupProvider: 'custom' },
    { mode: 'self-hosted', provider: 'custom', cloudMode: 'byok' },
  ],
])('one language model for all scopes: %o', (choice, { mode, provider, cloudMode }) => {
  const { settings } = openSettings();
  settings.state.setCloudReasoningForAllScopes(choice);
  expect(settings.state).toMatchObject({
    cleanupMode: mode,
    cleanupCloudMode: 'byok',
    noteFormattingMode: mode,
    dictationAgentMode: mode,
    translationMode: mode,
    chatAgentMode: mode,
    chatAgentProvider: provider,
    chatAgentCloudMode: cloudMode,
    dictationAgentVisionProvider: '',
  });
});

test('keys given together each go their own way', () => {
  const { settings } = openSettings();
  settings.state.updateApiKeys({ openaiApiKey: 'sk-1', cortiClientId: 'client', groqApiKey: '' });
  // The state holds a text ending in the provider's name in place of 'sk-1', whereas the client id
  // can be read as it was given. An empty key stays empty.
  expect(settings.state).toMatchObject({
    openaiApiKey: 'orvane-saved-key:openai',
    cortiClientId: 'client',
    groqApiKey: '',
  });
});
