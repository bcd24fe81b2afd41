import {
  INFERENCE_SCOPES,
  type InferenceRole,
  type InferenceScope,
  type InferenceScopeRow,
} from '../../shared/config/inferenceScopes.ts';
import { pickDefaultModelId } from '../../shared/config/modelRegistry/providerDefaultModel.ts';
import { getTranscriptionProvider } from '../../shared/config/modelRegistry/transcriptionProviders.ts';
import { keyForAddress } from '../../shared/config/secretSlots.ts';
import { findStaleLocalModelKeys } from '../../shared/llm/localModelSelections.ts';
import type { KeptSettings } from './keptSettings.ts';
import { defaultLanguageModel, offersLanguageModel, offersTranscriptionModel } from './offeredModels.ts';
import { addressOf, type ResolvedLLMConfig, selectResolvedLLMConfig } from './resolvedConfig.ts';
import type { StoredSettings } from './table/index.ts';

export type ScopeChange = Partial<Pick<ResolvedLLMConfig, InferenceRole>>;

const placeOf = (config: Omit<ResolvedLLMConfig, 'scope'>): string =>
  [config.mode, config.mode === 'providers' && config.provider, addressOf(config)].join(' ');

/** Who moves one job to another place has said nothing of those that borrowed its model: they stay where they were. */
function leaveFollowers(settings: KeptSettings, scope: InferenceScope, change: ScopeChange): void {
  const before = selectResolvedLLMConfig(settings.state, scope);
  if (placeOf({ ...before, ...change }) === placeOf(before)) return;
  for (const [name, row] of Object.entries<InferenceScopeRow>(INFERENCE_SCOPES)) {
    if (!('follows' in row) || row.fallbackScope !== scope || !settings.state[row.follows]) continue;
    const {
      scope: follower,
      customApiKey,
      ...held
    } = selectResolvedLLMConfig(settings.state, name as InferenceScope);
    settings.keep({ [row.follows]: false });
    setResolvedLLMConfig(settings, follower, held);
    if (customApiKey) settings.secretKeys.set(row.storeKeys.customApiKey, customApiKey, addressOf(held));
  }
}

/** Changes one scope at once. A role that the scope does not have is passed over. */
export function setResolvedLLMConfig(
  settings: KeptSettings,
  scope: InferenceScope,
  change: ScopeChange,
): void {
  leaveFollowers(settings, scope, change);
  const { storeKeys }: InferenceScopeRow = INFERENCE_SCOPES[scope];
  const { customApiKey, ...roles } = change;
  settings.keep(
    Object.fromEntries(
      Object.entries(roles).map(([role, value]) => [storeKeys[role as keyof typeof storeKeys], value]),
    ),
  );
  if (customApiKey === undefined) return;
  const { customApiKey: held, ...place } = selectResolvedLLMConfig(settings.state, scope);
  const address = addressOf(place);
  // A copy of the key that it follows would outlive that key
  if (customApiKey && (customApiKey === held || !keyForAddress(customApiKey, address))) return;
  settings.secretKeys.set(storeKeys.customApiKey, customApiKey, address);
}

/** Moves a scope to another provider and gives it back the model it last used there. */
export function switchReasoningProvider(
  settings: KeptSettings,
  scope: InferenceScope,
  provider: string,
  fallbackModel = '',
): void {
  const now = selectResolvedLLMConfig(settings.state, scope);
  const remembered = { ...settings.state.reasoningModelByProvider };
  if (now.provider && now.provider !== provider) {
    if (offersLanguageModel(now.provider, now.model)) {
      remembered[`${scope}:${now.provider}`] = now.model;
      settings.keep({ reasoningModelByProvider: remembered });
    }
  } else if (offersLanguageModel(provider, now.model)) {
    setResolvedLLMConfig(settings, scope, { provider });
    return;
  }
  const last = remembered[`${scope}:${provider}`] ?? '';
  setResolvedLLMConfig(settings, scope, {
    provider,
    model: offersLanguageModel(provider, last) ? last : fallbackModel,
  });
}

function repoint(settings: KeptSettings, scope: keyof StoredSettings, from: string, to: string): void {
  settings.keep({ [scope]: to });
  settings.log.info('Repointed retired cloud model selection', { scope, from, to }, 'settings');
}

/** A provider drops models without notice; a request to one of them fails. Tinfoil's list is live and repaired there. */
export function reconcileRetiredCloudModelSelections(settings: KeptSettings): void {
  for (const { storeKeys } of Object.values<InferenceScopeRow>(INFERENCE_SCOPES)) {
    // A scope on the user's own server keeps the provider it had before, but its model is the server's.
    if (settings.state[storeKeys.mode] !== 'providers') continue;
    const { [storeKeys.provider]: provider, [storeKeys.model]: from } = settings.state;
    const to = defaultLanguageModel(provider);
    if (provider === 'tinfoil' || !from || !to || offersLanguageModel(provider, from)) continue;
    repoint(settings, storeKeys.model, from, to);
  }
  reconcileDictationModel(settings);
}

/** Meetings and files ask for a model that is offered each time. */
function reconcileDictationModel(settings: KeptSettings): void {
  const { cloudTranscriptionProvider, cloudTranscriptionModel: from } = settings.state;
  const provider = getTranscriptionProvider(cloudTranscriptionProvider);
  if (!provider || !from || offersTranscriptionModel(provider.id, 'dictation', from)) return;
  repoint(settings, 'cloudTranscriptionModel', from, pickDefaultModelId(provider));
}

/** Forgets local models that are no longer on this computer. */
export function clearMissingLocalModelSelections(
  settings: KeptSettings,
  isInstalled: (model: string) => boolean,
): void {
  const gone = findStaleLocalModelKeys(Object.values(INFERENCE_SCOPES), settings.state, isInstalled);
  const change: Partial<StoredSettings> = Object.fromEntries(gone.map((key) => [key, '']));
  if (gone.length > 0) settings.keep(change);
}
