/*
 * Moves selections that still use the 'enterprise' mode to local ones and removes the entries that
 * only that mode needed. It reads the raw storage, gathers all changes in one object and hands
 * them to keep in a single call.
 */
import { INFERENCE_SCOPES, type InferenceScopeRow } from '../../../shared/config/inferenceScopes.ts';
import { localProviders } from '../../../shared/config/modelRegistry/localProviders.ts';
import type { SettingsKeeper } from '../settingsKeeper.ts';
import { isLocalFamily, isRetiredProvider } from './olderModes.ts';

/**
 * Each speech mode with the flag that has to change along with it.
 */
const SPEECH_MODES = {
  transcriptionMode: 'useLocalWhisper',
  uploadTranscriptionMode: 'uploadUseLocalWhisper',
  meetingTranscriptionMode: 'meetingUseLocalWhisper',
};

const RETIRED_ENTRIES = [
  'enterpriseSetupMode',
  'enterpriseTranscriptionSetupMode',
  'bedrockAuthMode',
  'bedrockRegion',
  'bedrockProfile',
  'azureEndpoint',
  'azureDeploymentName',
  'azureApiVersion',
  'vertexAuthMode',
  'vertexProject',
  'vertexLocation',
];

const isLocalModel = (model: string | null): boolean =>
  localProviders.some(({ models }) => models.some(({ id }) => id === model));

/** A mode that is no more: whoever used it goes on with a local model. */
export function applyRetiredCloudModeMigration(settings: SettingsKeeper): void {
  const { storage, log } = settings;
  const change: Record<string, string | boolean> = {};
  for (const [mode, useLocal] of Object.entries(SPEECH_MODES)) {
    if (storage.getItem(mode) === 'enterprise') Object.assign(change, { [mode]: 'local', [useLocal]: true });
  }
  for (const { storeKeys } of Object.values<InferenceScopeRow>(INFERENCE_SCOPES)) {
    const provider = storage.getItem(storeKeys.provider);
    if (storage.getItem(storeKeys.mode) === 'enterprise') {
      change[storeKeys.mode] = 'local';
      // A local provider or a local model is enough to keep the model; 'bedrock' with
      // 'cloud-model' has neither and ends with an empty one.
      const runsHere = isLocalFamily(provider) || isLocalModel(storage.getItem(storeKeys.model));
      if (!runsHere) change[storeKeys.model] = '';
    }
    // Stands outside the check of the mode, so a retired provider is also emptied in a scope that
    // uses another mode.
    if (isRetiredProvider(provider)) change[storeKeys.provider] = '';
  }
  // Comes before the early return, so these entries go even when no selection has to change.
  for (const entry of RETIRED_ENTRIES) storage.removeItem(entry);
  if (Object.keys(change).length === 0) return;
  settings.keep(change);
  log.info('Moved retired enterprise selections', { keys: change }, 'settings');
}
