import type { StartupPreferences } from '../../../shared/bridge/preferences.ts';
import { resolveLocalServerNeeds } from '../../../shared/llm/localServerPolicy.ts';
import type { EnvironmentManager } from '../../core/environment/environmentManager.ts';

type SettingChanges = Parameters<EnvironmentManager['syncStartupEnv']>[0];

export type LocalServer = 'whisper' | 'parakeet' | 'llama';

interface StartupPlan {
  /** What the next start finds in its settings file. */
  settings: SettingChanges;
  /** Servers that no setting asks for any more. */
  unneeded: LocalServer[];
}

function planSpeech({
  useLocalWhisper,
  localTranscriptionProvider,
  model,
  language,
  spokenLanguages = [],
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
      SPOKEN_LANGUAGES: spokenLanguages.join(' ') || null,
    },
    unneeded: [whisper ? 'parakeet' : 'whisper'],
  };
}

/** Which local servers the next start makes ready, told from the windows' settings. */
export function planStartup(preferences: StartupPreferences): StartupPlan {
  const speech = planSpeech(preferences);
  const { cleanup, dictationAgent, stopServer } = resolveLocalServerNeeds(preferences);
  return {
    settings: {
      ...speech.settings,
      CLEANUP_PROVIDER: cleanup ? 'local' : null,
      LOCAL_CLEANUP_MODEL: cleanup || null,
      DICTATION_AGENT_PROVIDER: dictationAgent ? 'local' : null,
      LOCAL_DICTATION_AGENT_MODEL: dictationAgent || null,
      REASONING_PROVIDER: null,
      LOCAL_REASONING_MODEL: null,
    },
    unneeded: stopServer ? [...speech.unneeded, 'llama'] : speech.unneeded,
  };
}
