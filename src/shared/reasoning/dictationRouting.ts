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
