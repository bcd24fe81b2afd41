import { providerSupportsImages } from '../../../shared/reasoning/chatRouting.ts';
import { resolveAgentImageTarget, resolveModeProvider } from '../../../shared/reasoning/dictationRouting.ts';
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
  return { active: reachable, mode: vision.mode, model, config };
}

/** Whether a picture of the screen goes with a command, and the model that then gets both. */
export function resolveScreenTarget(settings: SettingsFields, base: ResolvedLLMConfig, hasPicture: boolean) {
  const vision = resolveDictationAgentVisionInference(settings);
  const { attach, useVisionOverride } = resolveAgentImageTarget({
    hasScreenContext: hasPicture,
    visionOverrideActive: base.scope === 'dictationAgent' && vision.active,
    visionProviderImageWired: providerSupportsImages(vision.config.provider),
    baseProviderImageWired: providerSupportsImages(resolveModeProvider(base.mode, base.provider)),
    baseModelSupportsVision: getCloudModel(base.model.trim(), base.provider)?.supportsVision === true,
  });
  return { attach, override: useVisionOverride ? vision : null };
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
  if (!override) return { config: base, attachScreenContext: attach };
  const { provider = '', baseUrl, customApiKey, disableThinking = true } = override.config;
  return {
    config: {
      scope: 'dictationAgentVision',
      mode: override.mode,
      model: override.model,
      provider,
      cloudBaseUrl: baseUrl,
      customApiKey,
      disableThinking,
    },
    attachScreenContext: true,
  };
}
