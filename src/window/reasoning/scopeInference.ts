// From the settings of a scope to the provider, address and key of its requests. A prompt test resolves the same way.
import type { ReasoningConfig } from '../../shared/bridge/reasoningRecords.ts';
import { providerSupportsImages } from '../../shared/reasoning/chatRouting.ts';
import {
  resolveAgentImageTarget,
  resolveDisplayProvider,
  resolveModeProvider,
  resolveModeReachability,
} from '../../shared/reasoning/dictationRouting.ts';
import { inheritsFallbackEndpoint } from '../../shared/reasoning/reasoningRouting.ts';
import { type ResolvedLLMConfig, type SettingsFields, selectResolvedLLMConfig } from '../settings/index.ts';
import { getCloudModel, isProviderValidForMode } from '../speech/modelRegistry.ts';

export interface ScopeInference {
  /** It can serve a request. */
  reachable: boolean;
  model: string;
  displayProvider: string;
  /** Without a `systemPrompt`, which every caller adds: the text would only be cleaned up. */
  config: ReasoningConfig;
}

type Endpoint = Pick<ResolvedLLMConfig, 'mode' | 'provider' | 'cloudBaseUrl' | 'remoteUrl' | 'customApiKey'>;

/** A scope's own key goes only to its own address, never to a listed provider. */
export function endpointOf({
  mode,
  provider,
  cloudBaseUrl,
  remoteUrl,
  customApiKey,
}: Endpoint): ReasoningConfig {
  const key = customApiKey ? { customApiKey } : {};
  if (mode === 'self-hosted') return remoteUrl?.trim() ? { lanUrl: remoteUrl, ...key } : {};
  const target = resolveModeProvider(mode, provider);
  if (target !== 'custom') return target ? { provider: target } : {};
  return { provider: target, ...(cloudBaseUrl && { baseUrl: cloudBaseUrl }), ...key };
}

function infer(scope: ResolvedLLMConfig, isSwitchedOn: boolean): ScopeInference {
  const { mode, disableThinking } = scope;
  const model = scope.model.trim();
  const provider = isProviderValidForMode(scope.provider.trim(), mode) ? scope.provider : '';
  const endpoint = endpointOf({ ...scope, provider });
  const isSelfHosted = endpoint.lanUrl !== undefined;
  return {
    reachable: isSwitchedOn && resolveModeReachability({ mode, provider, model, isSelfHosted }),
    model,
    displayProvider: resolveDisplayProvider(mode, provider),
    config: { inferenceScope: scope.scope, ...endpoint, disableThinking },
  };
}

export const resolveDictationAgentInference = (settings: SettingsFields): ScopeInference =>
  infer(selectResolvedLLMConfig(settings, 'dictationAgent'), settings.useDictationAgent);

export const resolveDictationTranslationInference = (settings: SettingsFields): ScopeInference =>
  infer(
    selectResolvedLLMConfig(settings, 'dictationTranslation'),
    settings.useDictationTranslation && settings.translationTargetLanguage.trim() !== '',
  );

/** The assistant's lane for commands with a picture. It is active only with a model that was chosen for it. */
export function resolveDictationAgentVisionInference(settings: SettingsFields) {
  const vision = selectResolvedLLMConfig(settings, 'dictationAgentVision');
  const agent = selectResolvedLLMConfig(settings, 'dictationAgent');
  const own = { mode: vision.mode, cloudBaseUrl: settings.dictationAgentVisionCloudBaseUrl };
  const borrowedKey = inheritsFallbackEndpoint(own, agent.mode) ? agent.customApiKey : undefined;
  const { reachable, model, config } = infer(
    { ...vision, scope: 'dictationAgent', customApiKey: vision.customApiKey ?? borrowedKey },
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

/** What every request about a note adds to its options; takes `selectResolvedNoteFormatting`'s answer. */
export const buildNoteFormattingOverrides = (selection: Endpoint): ReasoningConfig => ({
  inferenceScope: 'noteFormatting',
  ...endpointOf(selection),
});
