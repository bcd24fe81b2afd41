// From the settings of a scope to the provider, address and key of its requests. A prompt test resolves the same way.
import type { ReasoningConfig } from '../../../shared/bridge/reasoningRecords.ts';
import {
  resolveDisplayProvider,
  resolveModeProvider,
  resolveModeReachability,
} from '../../../shared/reasoning/dictationRouting.ts';
import type { ResolvedLLMConfig } from '../../settings/index.ts';
import { isProviderValidForMode } from '../../speech/modelRegistry.ts';

export interface ScopeInference {
  /** It can serve a request. */
  reachable: boolean;
  model: string;
  displayProvider: string;
  /** Without a `systemPrompt`, which every caller adds: the text would only be cleaned up. */
  config: ReasoningConfig;
}

export type Endpoint = Pick<
  ResolvedLLMConfig,
  'mode' | 'provider' | 'cloudBaseUrl' | 'remoteUrl' | 'customApiKey'
>;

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

export function inferScope(scope: ResolvedLLMConfig, isSwitchedOn: boolean): ScopeInference {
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
