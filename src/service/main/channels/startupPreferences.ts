import type { StartupPreferences } from '../../../shared/bridge/preferences.ts';
import type { EnvironmentManager } from '../../core/environment/environmentManager.ts';

type SettingChanges = Parameters<EnvironmentManager['syncStartupEnv']>[0];

export type LocalServer = 'whisper' | 'parakeet' | 'llama';

interface StartupPlan {
  /** What the next start finds in its settings file. */
  settings: SettingChanges;
  /** Servers that no setting asks for any more. */
  unneeded: LocalServer[];
}

const localModel = (on: boolean, mode: string, model = ''): string | null =>
  (on && mode === 'local' && model.trim()) || null;

function planSpeech({
  useLocalWhisper,
  localTranscriptionProvider,
  model,
  language,
}: StartupPreferences): StartupPlan {
  const cloud = { LOCAL_TRANSCRIPTION_PROVIDER: null, LOCAL_WHISPER_MODEL: null, PARAKEET_MODEL: null };
  if (!useLocalWhisper) return { settings: cloud, unneeded: ['whisper', 'parakeet'] };
  if (!model) return { settings: cloud, unneeded: [] };
  const whisper = localTranscriptionProvider === 'whisper';
  return {
    settings: {
      LOCAL_TRANSCRIPTION_PROVIDER: localTranscriptionProvider,
      LOCAL_WHISPER_MODEL: whisper ? model : null,
      PARAKEET_MODEL: whisper ? null : model,
      ...(language && { DICTATION_LANGUAGE: language }),
    },
    unneeded: [whisper ? 'parakeet' : 'whisper'],
  };
}

/** Which local servers the next start makes ready, told from the windows' settings. */
export function planStartup(preferences: StartupPreferences): StartupPlan {
  const speech = planSpeech(preferences);
  const cleanup = localModel(preferences.useCleanupModel, preferences.cleanupMode, preferences.cleanupModel);
  const agent = localModel(
    preferences.useDictationAgent,
    preferences.dictationAgentMode,
    preferences.dictationAgentModel,
  );
  return {
    settings: {
      ...speech.settings,
      CLEANUP_PROVIDER: cleanup && 'local',
      LOCAL_CLEANUP_MODEL: cleanup,
      DICTATION_AGENT_PROVIDER: agent && 'local',
      LOCAL_DICTATION_AGENT_MODEL: agent,
      REASONING_PROVIDER: null,
      LOCAL_REASONING_MODEL: null,
    },
    unneeded: cleanup || agent ? speech.unneeded : [...speech.unneeded, 'llama'],
  };
}
