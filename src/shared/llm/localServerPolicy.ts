import type { StartupPreferences } from '../bridge/preferences.ts';

type ScopeChoices = Pick<
  StartupPreferences,
  | 'useCleanupModel'
  | 'cleanupMode'
  | 'cleanupModel'
  | 'useDictationAgent'
  | 'dictationAgentMode'
  | 'dictationAgentModel'
>;

/** A scope that is switched off never runs, whatever its mode. */
const localModel = (isOn: boolean, mode: string, model = ''): string =>
  isOn && mode === 'local' ? model.trim() : '';

/** The models that dictation wants ready in the local server; empty where a scope needs none. */
export function resolveLocalServerNeeds(choices: ScopeChoices) {
  const cleanup = localModel(choices.useCleanupModel, choices.cleanupMode, choices.cleanupModel);
  const dictationAgent = localModel(
    choices.useDictationAgent,
    choices.dictationAgentMode,
    choices.dictationAgentModel,
  );
  return { cleanup, dictationAgent, stopServer: !cleanup && !dictationAgent };
}
