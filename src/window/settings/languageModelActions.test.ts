import { expect, test, vi } from 'vitest';
import { cloudProviders } from '../../shared/config/modelRegistry/cloudProviders.ts';
import {
  clearMissingLocalModelSelections,
  reconcileRetiredCloudModelSelections,
  setResolvedLLMConfig,
} from './languageModelActions.ts';
import { openSettings } from './testing/testSettings.ts';

const firstModel = (provider: string) =>
  cloudProviders.find(({ id }) => id === provider)?.models[0]?.id ?? '';

test('a scope changes in one step, and only in the roles it has', () => {
  const { settings } = openSettings();
  const changed = vi.fn();
  settings.store.subscribe(changed);
  setResolvedLLMConfig(settings, 'dictationAgentVision', {
    mode: 'local',
    provider: 'openai',
    model: undefined,
    remoteUrl: 'http://lan',
    disableThinking: false,
  });
  expect(changed).toHaveBeenCalledOnce();
  expect(Object.entries(localStorage)).toEqual([
    ['dictationAgentVisionProvider', 'openai'],
    ['dictationAgentVisionDisableThinking', 'false'],
  ]);
});

test('a scope gets back the model it last used with a provider', () => {
  const openai = firstModel('openai');
  const { settings } = openSettings({ chatAgentProvider: 'openai', chatAgentModel: openai });
  settings.state.switchReasoningProvider('chatIntelligence', 'groq', 'fallback');
  expect(settings.state).toMatchObject({ chatAgentProvider: 'groq', chatAgentModel: 'fallback' });
  settings.state.switchReasoningProvider('chatIntelligence', 'openai');
  expect(settings.state).toMatchObject({
    chatAgentProvider: 'openai',
    chatAgentModel: openai,
    reasoningModelByProvider: { 'chatIntelligence:openai': openai },
  });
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
  });
  reconcileRetiredCloudModelSelections(settings);
  expect(settings.state).toMatchObject({
    cleanupModel: firstModel('openai'),
    chatAgentModel: 'anything',
    translationModel: 'gone',
  });
});

test("a model of the user's own server stays, whichever provider was chosen before", () => {
  const { settings } = openSettings({ cleanupMode: 'self-hosted', cleanupModel: 'my-model' });
  reconcileRetiredCloudModelSelections(settings);
  expect(settings.state).toMatchObject({ cleanupProvider: 'openai', cleanupModel: 'my-model' });
});
