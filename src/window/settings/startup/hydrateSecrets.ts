import { INFERENCE_SCOPES, type InferenceScope } from '../../../shared/config/inferenceScopes.ts';
import {
  isSavedKeyPlaceholder,
  SECRET_SLOT_BY_STORE_KEY,
  savedKeyPlaceholder,
} from '../../../shared/config/secretSlots.ts';
import { applyRetiredCloudModeMigration } from '../migrations/enterpriseMode.ts';
import { selectResolvedLLMConfig } from '../resolvedConfig.ts';
import type { SettingsKeeper } from '../settingsKeeper.ts';

/** Older versions kept these keys in the windows' storage alone. */
const KEYS_ONLY_IN_STORAGE = [
  'noteFormattingCustomApiKey',
  'translationCustomApiKey',
  'dictationAgentCustomApiKey',
  'dictationAgentVisionCustomApiKey',
  'chatAgentCustomApiKey',
] as const;

const ENTRIES_OF_OLDER_VERSIONS = [
  ...Object.keys(SECRET_SLOT_BY_STORE_KEY),
  'cortiClientId',
  'customReasoningApiKey',
  'bedrockAccessKeyId',
  'bedrockSecretAccessKey',
  'bedrockSessionToken',
  'azureApiKey',
  'vertexApiKey',
];

/** Fills the secret fields, and moves keys that an older version left in the storage to the service. */
export async function hydrateSecrets(settings: SettingsKeeper): Promise<void> {
  const { storage, service, secretKeys } = settings;
  const held = await secretKeys.refresh();
  for (const field of KEYS_ONLY_IN_STORAGE) {
    const { base, save } = SECRET_SLOT_BY_STORE_KEY[field];
    const key = storage.getItem(field)?.trim();
    if (held[base] || !key || isSavedKeyPlaceholder(key)) continue;
    const answer: { success: boolean } = await service[save](key);
    if (!answer.success) throw new Error(`The service did not take the key ${base}`);
    settings.show({ [field]: savedKeyPlaceholder(base) });
  }
  finishSeedingTheAssistant(settings);
  applyRetiredCloudModeMigration(settings);
  for (const entry of ENTRIES_OF_OLDER_VERSIONS) storage.removeItem(entry);
  reuseOpenRouterKey(settings);
}

/** The assistant's settings came from the chats'; the key could not be copied before the service was there. */
function finishSeedingTheAssistant({ storage, state, secretKeys }: SettingsKeeper): void {
  if (storage.getItem('_dictationAgentSeeded') !== 'key-pending') return;
  if (state.chatAgentCustomApiKey) secretKeys.set('dictationAgentCustomApiKey', state.chatAgentCustomApiKey);
  storage.setItem('_dictationAgentSeeded', '1');
}

/** Who reached OpenRouter as a custom endpoint has its key already. */
function reuseOpenRouterKey({ state, secretKeys }: SettingsKeeper): void {
  if (state.openrouterApiKey || !state.cleanupCustomApiKey) return;
  const scopes = Object.keys(INFERENCE_SCOPES) as InferenceScope[];
  const reached = scopes
    .map((scope) => selectResolvedLLMConfig(state, scope))
    .some(({ provider, cloudBaseUrl }) => provider === 'custom' && cloudBaseUrl?.includes('openrouter.ai'));
  if (reached) secretKeys.set('openrouterApiKey', state.cleanupCustomApiKey);
}
