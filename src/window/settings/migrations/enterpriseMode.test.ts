/*
 * Opens settings full of selections in the retired mode, runs the migration once and checks both
 * the state and the storage behind it.
 */
import { expect, test } from 'vitest';
import { openSettings } from '../testing/testSettings.ts';
import { applyRetiredCloudModeMigration } from './enterpriseMode.ts';

test('who used the retired mode goes on with a local model', () => {
  // The three scopes differ on purpose: cleanup has nothing local and loses its model, while
  // translation has a retired provider with a local model, so only the provider is emptied.
  const { settings } = openSettings({
    transcriptionMode: 'enterprise',
    useLocalWhisper: 'false',
    cleanupMode: 'enterprise',
    cleanupProvider: 'bedrock',
    cleanupModel: 'cloud-model',
    chatAgentMode: 'enterprise',
    chatAgentProvider: 'qwen',
    chatAgentModel: 'qwen3-4b-q4_k_m',
    translationMode: 'enterprise',
    translationProvider: 'azure',
    translationModel: 'qwen3-4b-q4_k_m',
    bedrockRegion: 'eu-central-1',
  });
  applyRetiredCloudModeMigration(settings);
  expect(settings.state).toMatchObject({
    transcriptionMode: 'local',
    useLocalWhisper: true,
    cleanupMode: 'local',
    cleanupProvider: '',
    cleanupModel: '',
    chatAgentMode: 'local',
    chatAgentModel: 'qwen3-4b-q4_k_m',
    translationProvider: '',
    translationModel: 'qwen3-4b-q4_k_m',
  });
  // This entry is removed from the storage directly, while the mode gets there through keep.
  expect(localStorage.getItem('bedrockRegion')).toBeNull();
  expect(localStorage.getItem('chatAgentMode')).toBe('local');
});
