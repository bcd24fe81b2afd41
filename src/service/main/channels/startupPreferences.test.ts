import { expect, it } from 'vitest';
import type { StartupPreferences } from '../../../shared/bridge/preferences.ts';
import { planStartup } from './startupPreferences.ts';

const cloud: StartupPreferences = {
  useLocalWhisper: false,
  localTranscriptionProvider: 'whisper',
  useCleanupModel: false,
  cleanupMode: 'local',
  cleanupModel: 'small',
  useDictationAgent: false,
  dictationAgentMode: 'providers',
};
const local = { ...cloud, useLocalWhisper: true, model: 'base', language: 'de' };

it.each([
  ['cloud dictation', cloud, [null, null, null, undefined], ['whisper', 'parakeet', 'llama']],
  ['whisper', local, ['whisper', 'base', null, 'de'], ['parakeet', 'llama']],
  [
    'the other engines',
    { ...local, localTranscriptionProvider: 'cohere' as const },
    ['cohere', null, 'base', 'de'],
    ['whisper', 'llama'],
  ],
  ['no model chosen yet', { ...local, model: undefined }, [null, null, null, undefined], ['llama']],
])('makes ready what dictation needs: %s', (_name, preferences, speech, unneeded) => {
  const plan = planStartup(preferences);
  const { LOCAL_TRANSCRIPTION_PROVIDER, LOCAL_WHISPER_MODEL, PARAKEET_MODEL, DICTATION_LANGUAGE } =
    plan.settings;
  expect([LOCAL_TRANSCRIPTION_PROVIDER, LOCAL_WHISPER_MODEL, PARAKEET_MODEL, DICTATION_LANGUAGE]).toEqual(
    speech,
  );
  expect(plan.unneeded).toEqual(unneeded);
});

it('keeps the language-model server while one of its users is local and on', () => {
  const plan = planStartup({ ...cloud, useCleanupModel: true, cleanupModel: ' small ' });
  expect(plan.unneeded).not.toContain('llama');
  expect(plan.settings).toMatchObject({
    CLEANUP_PROVIDER: 'local',
    LOCAL_CLEANUP_MODEL: 'small',
    DICTATION_AGENT_PROVIDER: null,
  });
});
