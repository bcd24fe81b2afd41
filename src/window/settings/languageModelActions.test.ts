/*
 * Runs the actions on settings opened with chosen entries, then looks at the window's state, the
 * stored entries or the number of notifications. The first tests change a scope by hand, with its
 * followers, its key and the model remembered for each provider. The later ones cover the clean-up
 * of models that are no longer installed or offered.
 */
import { expect, test, vi } from 'vitest';
import { cloudProviders } from '../../shared/config/modelRegistry/cloudProviders.ts';
import {
  clearMissingLocalModelSelections,
  reconcileRetiredCloudModelSelections,
  setResolvedLLMConfig,
} from './languageModelActions.ts';
import { selectResolvedLLMConfig } from './resolvedConfig.ts';
import { openSettings } from './testing/testSettings.ts';

/**
 * Taken from the registry, so that the expectations hold when its models change. An unknown
 * provider gives an empty text.
 */
const firstModel = (provider: string) =>
  cloudProviders.find(({ id }) => id === provider)?.models[0]?.id ?? '';

test('a scope changes in one step, and only in the roles it has', () => {
  const { settings } = openSettings();
  const changed = vi.fn();
  settings.store.subscribe(changed);
  // This scope stores neither a mode nor a remote address, so those two roles must leave no entry
  // behind.
  setResolvedLLMConfig(settings, 'dictationAgentVision', {
    mode: 'local',
    provider: 'openai',
    model: undefined,
    remoteUrl: 'http://lan',
    disableThinking: false,
  });
  expect(changed).toHaveBeenCalledOnce();
  // The whole storage is compared, so a stray entry would fail the test. Storage holds text, hence
  // 'false' in quotes.
  expect(Object.entries(localStorage)).toEqual([
    ['dictationAgentVisionProvider', 'openai'],
    ['dictationAgentVisionDisableThinking', 'false'],
  ]);
});

test.each([
  ['the same server', { model: 'other' }],
  ['a provider', { mode: 'providers', provider: 'openai', model: firstModel('openai') }],
] as const)(
  'a job that follows the server of another one copies no key when it moves to %s',
  (_where, choice) => {
    const { settings } = openSettings({
      cleanupMode: 'self-hosted',
      cleanupRemoteUrl: 'http://one.local/v1',
    });
    // Changes the state alone; the key sits in the field of the cleanup scope, not in that of the
    // notes.
    settings.show({ cleanupCustomApiKey: 'orvane-saved-key:cleanup-custom@one.local' });
    const { customApiKey, mode } = selectResolvedLLMConfig(settings.state, 'noteFormatting');
    // Shows that the key really is borrowed before the change; without this the last expectation
    // could pass for nothing.
    expect(customApiKey).toBe('orvane-saved-key:cleanup-custom@one.local');
    // The borrowed key is handed back together with the choice, which is what could copy it into
    // the scope's own field.
    setResolvedLLMConfig(settings, 'noteFormatting', { mode, customApiKey, ...choice });
    expect(settings.state.noteFormattingCustomApiKey).toBe('');
  },
);

test('a scope gets back the model it last used with a provider', () => {
  const openai = firstModel('openai');
  const { settings } = openSettings({ chatAgentProvider: 'openai', chatAgentModel: openai });
  // Nothing is remembered for groq yet, so the fallback is taken, while the openai model is filed
  // under 'chatIntelligence:openai'.
  settings.state.switchReasoningProvider('chatIntelligence', 'groq', 'fallback');
  expect(settings.state).toMatchObject({ chatAgentProvider: 'groq', chatAgentModel: 'fallback' });
  settings.state.switchReasoningProvider('chatIntelligence', 'openai');
  expect(settings.state).toMatchObject({
    chatAgentProvider: 'openai',
    chatAgentModel: openai,
    reasoningModelByProvider: { 'chatIntelligence:openai': openai },
  });
  // The provider is the current one and offers the current model, so the fallback 'other' is
  // ignored.
  settings.state.switchReasoningProvider('chatIntelligence', 'openai', 'other');
  expect(settings.state.chatAgentModel).toBe(openai);
});

test('only scopes that run here forget a local model that is gone', () => {
  const { settings } = openSettings({
    cleanupMode: 'local',
    cleanupModel: 'gone',
    chatAgentMode: 'providers',
    chatAgentModel: 'gone',
    translationModel: 'here',
  });
  // Only 'here' counts as installed. Cleanup runs locally and loses 'gone'; the chat uses a
  // provider and keeps the same name.
  clearMissingLocalModelSelections(settings, (model) => model === 'here');
  expect(settings.state).toMatchObject({
    cleanupModel: '',
    chatAgentModel: 'gone',
    translationModel: 'here',
  });
});

test('a model that its provider dropped is replaced by the default one', () => {
  const { settings } = openSettings({
    cleanupMode: 'providers',
    cleanupProvider: 'openai',
    cleanupModel: 'gone',
    chatAgentMode: 'providers',
    chatAgentProvider: 'openrouter',
    chatAgentModel: 'anything',
    translationMode: 'providers',
    translationProvider: 'tinfoil',
    translationModel: 'gone',
    cloudTranscriptionProvider: 'groq',
    cloudTranscriptionModel: 'whisper-large-v3-gone',
  });
  reconcileRetiredCloudModelSelections(settings);
  // Cleanup and dictation get a model their provider offers. The tinfoil model stays although it
  // is gone, because that provider is passed over here.
  expect(settings.state).toMatchObject({
    cleanupModel: firstModel('openai'),
    chatAgentModel: 'anything',
    translationModel: 'gone',
    cloudTranscriptionModel: 'whisper-large-v3-turbo',
  });
});

test("a model of the user's own server stays, whichever provider was chosen before", () => {
  const { settings } = openSettings({ cleanupMode: 'self-hosted', cleanupModel: 'my-model' });
  reconcileRetiredCloudModelSelections(settings);
  // The provider is still openai, which does not list 'my-model'; the self-hosted mode alone keeps
  // the model from being replaced.
  expect(settings.state).toMatchObject({ cleanupProvider: 'openai', cleanupModel: 'my-model' });
});
