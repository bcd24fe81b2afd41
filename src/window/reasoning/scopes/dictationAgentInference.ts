import { providerSupportsImages } from '../../../shared/reasoning/chatRouting.ts';
import { resolveModeProvider } from '../../../shared/reasoning/dictationRouting.ts';
import {
  type ResolvedLLMConfig,
  type SettingsFields,
  selectResolvedLLMConfig,
} from '../../settings/index.ts';
import { getCloudModel } from '../../speech/modelRegistry.ts';
import { inferScope, type ScopeInference } from './scopeInference.ts';

export const resolveDictationAgentInference = (settings: SettingsFields): ScopeInference =>
  inferScope(selectResolvedLLMConfig(settings, 'dictationAgent'), settings.useDictationAgent);

/** The assistant's lane for commands with a picture. It is active only with a model that was chosen for it. */
function resolveDictationAgentVisionInference(settings: SettingsFields) {
  const vision = selectResolvedLLMConfig(settings, 'dictationAgentVision');
  const { reachable, model, config } = inferScope(
    { ...vision, scope: 'dictationAgent' },
    settings.useDictationAgentVisionModel && settings.dictationAgentVisionModel.trim() !== '',
  );
  return { active: reachable, model, config, chosen: vision };
}

/**
 * Whether a picture of the screen goes with a command, and the model that then gets both. It is dropped before it goes to one
 * that the user did not choose for pictures.
 */
export function resolveScreenTarget(settings: SettingsFields, base: ResolvedLLMConfig, hasPicture: boolean) {
  const vision = resolveDictationAgentVisionInference(settings);
  const isOverridden = base.scope === 'dictationAgent' && vision.active;
  const canSee = isOverridden
    ? providerSupportsImages(vision.config.provider)
    : providerSupportsImages(resolveModeProvider(base.mode, base.provider)) &&
      getCloudModel(base.model.trim(), base.provider)?.supportsVision === true;
  const attach = hasPicture && canSee;
  return { attach, override: attach && isOverridden ? vision : null };
}

export type ChatScope = 'chatIntelligence' | 'dictationAgent';

/** Spoken commands are answered by the assistant's model while there is one, else by that of typed chats. */
export function resolveChatStreamingInference(
  settings: SettingsFields,
  {
    inferenceScope,
    hasScreenContext = false,
  }: { inferenceScope?: ChatScope; hasScreenContext?: boolean } = {},
): { config: ResolvedLLMConfig; attachScreenContext: boolean } {
  const isAgent = inferenceScope === 'dictationAgent' && resolveDictationAgentInference(settings).reachable;
  const base = selectResolvedLLMConfig(settings, isAgent ? 'dictationAgent' : 'chatIntelligence');
  const { attach, override } = resolveScreenTarget(settings, base, hasScreenContext);
  return { config: override?.chosen ?? base, attachScreenContext: attach };
}
