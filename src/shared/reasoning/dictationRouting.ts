/** The language model of one scope, as far as it decides whether a request can be made. */
interface ScopeTarget {
  mode: string;
  provider?: string;
  model: string;
  /** The user's own server has an address. */
  isSelfHosted?: boolean;
}

export function resolveModeReachability({ mode, provider, model, isSelfHosted }: ScopeTarget): boolean {
  if (mode === 'self-hosted') return isSelfHosted === true;
  const hasModel = model.trim() !== '';
  return mode === 'local' ? hasModel : mode === 'providers' && hasModel && Boolean(provider?.trim());
}

/** The mode wins over a provider that is left from another one. */
export function resolveModeProvider(mode: string, provider?: string): string | undefined {
  if (mode === 'local') return 'local';
  return (mode === 'providers' && provider?.trim()) || undefined;
}

/** Names a scope's provider in logs and prompt tests. */
export const resolveDisplayProvider = (mode: string, provider?: string): string =>
  mode === 'self-hosted' ? mode : (resolveModeProvider(mode, provider) ?? 'none');

export type RouteKind = 'translation' | 'agent' | 'cleanup' | 'skip';

interface RouteFacts {
  cleanupReachable: boolean;
  agentReachable: boolean;
  translationReachable: boolean;
  /** The transcript addresses the assistant by its name. */
  agentInvoked: boolean;
  voiceAgentRequested: boolean;
  translationRequested: boolean;
}

/** The assistant's own hotkey needs no reachable model: its panel says what is missing. */
export function resolveDictationRouteKind(facts: RouteFacts): RouteKind {
  const plain = facts.cleanupReachable ? 'cleanup' : 'skip';
  if (facts.translationRequested) return facts.translationReachable ? 'translation' : plain;
  return facts.voiceAgentRequested || (facts.agentReachable && facts.agentInvoked) ? 'agent' : plain;
}

interface ImageFacts {
  hasScreenContext: boolean;
  visionOverrideActive: boolean;
  visionProviderImageWired: boolean;
  baseProviderImageWired: boolean;
  baseModelSupportsVision: boolean;
}

/** A picture is dropped before it goes to a model that the user did not choose for pictures. */
export function resolveAgentImageTarget(facts: ImageFacts): { attach: boolean; useVisionOverride: boolean } {
  const canSee = facts.visionOverrideActive
    ? facts.visionProviderImageWired
    : facts.baseProviderImageWired && facts.baseModelSupportsVision;
  const attach = facts.hasScreenContext && canSee;
  return { attach, useVisionOverride: attach && facts.visionOverrideActive };
}
