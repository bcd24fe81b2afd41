/*
 * Carries out changes that touch several settings at once. The simple updates walk a fixed list of
 * keys, and the two "for all scopes" actions first change the main choice and then copy it from
 * there to the other scopes. `transcriptionModelByProvider` is shared by the job switch and the
 * choice for all jobs, with keys made of job and provider. Secret keys take a way of their own
 * through `settings.secretKeys`.
 */
import type { InferenceMode, InferenceScope } from '../../shared/config/inferenceScopes.ts';
import { STREAMING_ONLY_PROVIDERS } from '../../shared/config/modelRegistry/transcriptionProviders.ts';
import { buildReasoningScopePatches, deriveReasoningMode } from '../../shared/reasoning/reasoningRouting.ts';
import {
  API_KEYS,
  type ApiKeyChange,
  CLEANUP_SETTINGS,
  type CleanupChange,
  TRANSCRIPTION_SETTINGS,
  type TranscriptionChange,
} from './bulkChanges.ts';
import type { KeptSettings } from './keptSettings.ts';
import { setResolvedLLMConfig } from './languageModelActions.ts';
import {
  defaultTranscriptionModel,
  offersTranscriptionModel,
  SPEECH_JOBS,
  type SpeechJob,
} from './offeredModels.ts';
import type { SettingKey, StoredSettings } from './table/index.ts';
import { untilStored } from './untilStored.ts';

/**
 * Goes by the list and not by the fields of `change`, so a field outside the list is passed over.
 * `undefined` means no change, while `false` and an empty string are written.
 */
function changeEach(
  settings: KeptSettings,
  keys: readonly SettingKey[],
  change: Partial<StoredSettings>,
): void {
  for (const key of keys) if (change[key] !== undefined) settings.change(key, change[key]);
}

/** Moves one job to another cloud provider and gives it back the model it last used there. */
export function switchCloudTranscriptionProvider(
  settings: KeptSettings,
  job: SpeechJob,
  provider: string,
): void {
  const keys = SPEECH_JOBS[job];
  const { state } = settings;
  // A job that has no provider of its own goes by dictation's.
  const before = state[keys.provider] || state.cloudTranscriptionProvider;
  if (before === provider) {
    // Written even so, because the job may only have borrowed this provider from dictation until
    // now.
    settings.keep({ [keys.provider]: provider });
    return;
  }
  const remembered = { ...state.transcriptionModelByProvider };
  const model = state[keys.model] || state.cloudTranscriptionModel;
  if (before && model) {
    // Dictation going from 'openai' with 'gpt-live-transcribe' to 'groq' stores that model under
    // 'dictation:openai'. With nothing yet under 'dictation:groq', it then starts with the
    // default, 'whisper-large-v3'.
    remembered[`${job}:${before}`] = model;
    settings.keep({ transcriptionModelByProvider: remembered });
  }
  const last = remembered[`${job}:${provider}`] ?? '';
  // The remembered model counts only if the provider offers it for this job. Provider and model
  // are kept in one step, as the old model may not fit the new provider.
  settings.keep({
    [keys.provider]: provider,
    [keys.model]: offersTranscriptionModel(provider, job, last)
      ? last
      : defaultTranscriptionModel(provider, job),
  });
}

/** Shows the change at once; the list that the database then answers wins. */
export function updateCustomDictionary(
  settings: KeptSettings,
  { add = [], remove = [] }: { add?: readonly string[]; remove?: readonly string[] },
): void {
  // Removed and added words are both taken out, whatever their case, so adding 'Orvane' replaces
  // 'orvane' and doesn't stand beside it.
  const replaced = new Set([...add, ...remove].map((word) => word.toLowerCase()));
  const kept = settings.state.customDictionary.filter((word) => !replaced.has(word.toLowerCase()));
  settings.keep({ customDictionary: [...kept, ...add] });
  const { service, log } = settings;
  // The list is read back only after the change has been stored, as an earlier answer would undo
  // what is shown. An answer that is no array leaves the shown list alone, and a failure is logged
  // without taking the change back.
  untilStored('customDictionary', () =>
    service.applyDictionaryChanges({ add: [...add], remove: [...remove] }),
  )
    .then(() => service.getDictionary())
    .then((words) => Array.isArray(words) && settings.keep({ customDictionary: words }))
    .catch((error: Error) =>
      log.warn('Failed to apply dictionary changes to SQLite', { error: error.message }, 'settings'),
    );
}

export const updateTranscriptionSettings = (settings: KeptSettings, change: TranscriptionChange): void =>
  changeEach(settings, TRANSCRIPTION_SETTINGS, change);

/** A server that asks for a key is a custom provider. The keyless way has an address of its own. */
function modeOfChoice({
  useLocalWhisper,
  cloudTranscriptionProvider,
  remoteTranscriptionUrl,
}: StoredSettings) {
  // Local recognition wins over whatever provider is set. An address of nothing but spaces counts
  // as none, so 'custom' then gives 'providers'.
  if (useLocalWhisper) return 'local';
  return cloudTranscriptionProvider === 'custom' && remoteTranscriptionUrl.trim()
    ? 'self-hosted'
    : 'providers';
}

/** Makes dictation's choice that of meetings and uploads too. Files that its provider doesn't take stay on this computer. */
export function setCloudTranscriptionForAllScopes(settings: KeptSettings, change: TranscriptionChange): void {
  // Comes first, because everything below is copied from the state that this leaves behind,
  // including fields that `change` doesn't name.
  updateTranscriptionSettings(settings, change);
  const { state } = settings;
  const { useLocalWhisper, localTranscriptionProvider, cloudTranscriptionMode } = state;
  const { cloudTranscriptionProvider: provider, cloudTranscriptionModel: model } = state;
  const mode: InferenceMode = modeOfChoice(state);
  // Only uploads turn to 'local' here, while dictation and meetings keep the streaming provider.
  const uploadMode = mode === 'providers' && STREAMING_ONLY_PROVIDERS.has(provider) ? 'local' : mode;
  settings.keep({
    transcriptionMode: mode,
    meetingTranscriptionMode: mode,
    uploadTranscriptionMode: uploadMode,
    meetingUseLocalWhisper: useLocalWhisper,
    meetingLocalTranscriptionProvider: localTranscriptionProvider,
    meetingCloudTranscriptionMode: cloudTranscriptionMode,
    meetingCloudTranscriptionProvider: provider,
    meetingCloudTranscriptionModel: model,
    uploadUseLocalWhisper: uploadMode === 'local',
    uploadLocalTranscriptionProvider: localTranscriptionProvider,
    uploadCloudTranscriptionMode: cloudTranscriptionMode,
    uploadCloudTranscriptionProvider: provider,
    uploadCloudTranscriptionModel: model,
  });
  // Both parts are needed for an entry such as 'upload:groq' with its model. The entries let
  // `switchCloudTranscriptionProvider` find this model when a job later comes back to the
  // provider.
  if (!provider || !model) return;
  const chosen = Object.keys(SPEECH_JOBS).map((job) => [`${job}:${provider}`, model]);
  settings.keep({
    transcriptionModelByProvider: { ...state.transcriptionModelByProvider, ...Object.fromEntries(chosen) },
  });
}

export const updateCleanupSettings = (settings: KeptSettings, change: CleanupChange): void =>
  changeEach(settings, CLEANUP_SETTINGS, change);

/** Makes the clean-up's choice that of every other scope that needs one. */
export function setCloudReasoningForAllScopes(settings: KeptSettings, change: CleanupChange): void {
  const { cleanupCloudMode = settings.state.cleanupCloudMode, ...others } = change;
  const provider = change.cleanupProvider ?? settings.state.cleanupProvider;
  const runsHere = cleanupCloudMode === 'local';
  const mode = runsHere ? 'local' : deriveReasoningMode(provider);
  // Running locally is told by the mode alone. `others` lacks the cloud mode, so a stored 'byok'
  // is not overwritten with 'local'.
  const given: CleanupChange = runsHere ? others : change;

  updateCleanupSettings(settings, given);
  settings.keep({ cleanupMode: mode });
  const { cleanupCustomApiKey } = given;
  // `CLEANUP_SETTINGS` doesn't list this key, so the update above passes it over and it is handed
  // on here. An empty string counts as given.
  if (cleanupCustomApiKey !== undefined) settings.secretKeys.set('cleanupCustomApiKey', cleanupCustomApiKey);
  for (const [scope, patch] of Object.entries(buildReasoningScopePatches(given, mode))) {
    setResolvedLLMConfig(settings, scope as InferenceScope, patch);
  }
}

export function updateApiKeys(settings: KeptSettings, change: ApiKeyChange): void {
  for (const field of API_KEYS) {
    const value = change[field];
    // An absent key is left as it is, whereas an empty string goes on to the setter.
    if (value === undefined) continue;
    if (field === 'cortiClientId') settings.secretKeys.setCortiClientId(value);
    else settings.secretKeys.set(field, value);
  }
}
