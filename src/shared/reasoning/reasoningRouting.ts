import type { InferenceMode } from '../config/inferenceScopes.ts';

/** The clean-up's settings that go with its model wherever that is used, and what each is called in another scope. */
const MIRRORED_ROUTING_FIELDS = {
  cleanupProvider: 'provider',
  cleanupModel: 'model',
  cleanupCloudMode: 'cloudMode',
  cleanupCloudBaseUrl: 'cloudBaseUrl',
  cleanupRemoteUrl: 'remoteUrl',
  cleanupCustomApiKey: 'customApiKey',
} as const;

type CleanupField = keyof typeof MIRRORED_ROUTING_FIELDS;
type ScopePatch = { mode: InferenceMode } & Partial<
  Record<(typeof MIRRORED_ROUTING_FIELDS)[CleanupField], string>
>;

/** An address that the user entered is a server of their own. */
export const deriveReasoningMode = (provider: string): InferenceMode =>
  provider === 'custom' ? 'self-hosted' : 'providers';

/** Makes the clean-up's choice that of every scope that needs a model. What was not chosen stays as each has it. */
export function buildReasoningScopePatches(
  cleanup: Partial<Record<CleanupField, string>>,
  mode: InferenceMode,
): Record<'noteFormatting' | 'dictationAgent' | 'chatIntelligence' | 'dictationTranslation', ScopePatch> {
  const routing = Object.entries(MIRRORED_ROUTING_FIELDS)
    .map(([field, role]) => [role, cleanup[field as CleanupField]])
    .filter(([, value]) => value !== undefined);
  const patch: ScopePatch = { mode, ...Object.fromEntries(routing) };
  return {
    noteFormatting: patch,
    dictationAgent: patch,
    chatIntelligence: patch,
    dictationTranslation: patch,
  };
}
