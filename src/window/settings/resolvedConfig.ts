import {
  INFERENCE_SCOPES,
  type InferenceMode,
  type InferenceScope,
  type InferenceScopeRow,
} from '../../shared/config/inferenceScopes.ts';
import { inheritsFallbackEndpoint } from '../../shared/reasoning/reasoningRouting.ts';
import { STREAMING_ONLY_PROVIDERS } from '../../shared/speech/streamingOnlyProviders.ts';
import { defaultTranscriptionModel, offersTranscriptionModel } from './offeredModels.ts';
import type { SettingsFields } from './settingsState.ts';

/** One language-model scope with every fallback applied. */
export interface ResolvedLLMConfig {
  scope: InferenceScope;
  mode: InferenceMode;
  provider: string;
  model: string;
  cloudMode?: string;
  cloudBaseUrl?: string;
  remoteUrl?: string;
  /** A placeholder, and never the fallback's. */
  customApiKey?: string;
  disableThinking: boolean;
}

export function selectResolvedLLMConfig(settings: SettingsFields, scope: InferenceScope): ResolvedLLMConfig {
  const row: InferenceScopeRow = INFERENCE_SCOPES[scope];
  const keys = row.storeKeys;
  const fallback = 'fallbackScope' in row ? selectResolvedLLMConfig(settings, row.fallbackScope) : undefined;
  const ownRemoteUrl = 'remoteUrl' in keys && settings[keys.remoteUrl];
  const hasChoice =
    settings[keys.provider] || settings[keys.model] || settings[keys.cloudBaseUrl] || ownRemoteUrl;
  return {
    scope,
    // A model that is borrowed whole runs only where its owner runs it. Pictures always go to a provider.
    mode: fallback && !hasChoice && !('optional' in row) ? fallback.mode : settings[keys.mode],
    provider: settings[keys.provider] || fallback?.provider || '',
    model: settings[keys.model] || fallback?.model || '',
    cloudMode: settings[keys.cloudMode] || fallback?.cloudMode,
    cloudBaseUrl: settings[keys.cloudBaseUrl] || fallback?.cloudBaseUrl,
    remoteUrl: ownRemoteUrl || fallback?.remoteUrl,
    customApiKey: settings[keys.customApiKey] || undefined,
    disableThinking: settings[keys.disableThinking],
  };
}

export function selectResolvedNoteFormatting(settings: SettingsFields) {
  const notes = selectResolvedLLMConfig(settings, 'noteFormatting');
  const cleanup = selectResolvedLLMConfig(settings, 'dictationCleanup');
  const own = {
    mode: notes.mode,
    cloudBaseUrl: settings.noteFormattingCloudBaseUrl,
    remoteUrl: settings.noteFormattingRemoteUrl,
  };
  const borrowedKey = inheritsFallbackEndpoint(own, cleanup.mode) ? cleanup.customApiKey : undefined;
  return {
    provider: notes.provider,
    model: notes.model,
    mode: notes.mode,
    cloudMode: notes.cloudMode ?? '',
    cloudBaseUrl: notes.cloudBaseUrl ?? '',
    remoteUrl: notes.remoteUrl ?? '',
    customApiKey: notes.customApiKey ?? borrowedKey ?? '',
  };
}

export const selectResolvedMeetingTranscription = (settings: SettingsFields) => ({
  useLocalWhisper: settings.meetingUseLocalWhisper,
  whisperModel: settings.meetingWhisperModel || settings.whisperModel,
  localTranscriptionProvider: settings.meetingLocalTranscriptionProvider,
  parakeetModel: settings.meetingParakeetModel || settings.parakeetModel,
  cohereModel: settings.meetingCohereModel || settings.cohereModel,
  cloudTranscriptionProvider:
    settings.meetingCloudTranscriptionProvider || settings.cloudTranscriptionProvider,
  cloudTranscriptionModel: settings.meetingCloudTranscriptionModel || settings.cloudTranscriptionModel,
  cloudTranscriptionBaseUrl: settings.meetingCloudTranscriptionBaseUrl || settings.cloudTranscriptionBaseUrl,
  cloudTranscriptionMode: settings.meetingCloudTranscriptionMode || settings.cloudTranscriptionMode,
  transcriptionMode: settings.meetingTranscriptionMode,
  remoteTranscriptionType: settings.meetingRemoteTranscriptionType,
  remoteTranscriptionUrl: settings.meetingRemoteTranscriptionUrl || settings.remoteTranscriptionUrl,
});

/** Follows dictation where it has no choice of its own. Of a file, other models make the text than of live sound. */
export function selectResolvedUploadTranscription(settings: SettingsFields) {
  const dictationTakesFiles = !STREAMING_ONLY_PROVIDERS.has(settings.cloudTranscriptionProvider);
  const provider =
    settings.uploadCloudTranscriptionProvider ||
    (dictationTakesFiles ? settings.cloudTranscriptionProvider : 'openai');
  const model =
    settings.uploadCloudTranscriptionModel || (dictationTakesFiles ? settings.cloudTranscriptionModel : '');
  const isFitting = provider === 'custom' || offersTranscriptionModel(provider, 'upload', model);
  return {
    localEngineId: settings.uploadLocalEngineId,
    useLocalWhisper: settings.uploadUseLocalWhisper,
    whisperModel: settings.uploadWhisperModel || settings.whisperModel,
    localTranscriptionProvider: settings.uploadLocalTranscriptionProvider,
    parakeetModel: settings.uploadParakeetModel || settings.parakeetModel,
    cohereModel: settings.uploadCohereModel || settings.cohereModel,
    cloudTranscriptionProvider: provider,
    cloudTranscriptionModel: isFitting ? model : defaultTranscriptionModel(provider, 'upload'),
    cloudTranscriptionBaseUrl: settings.uploadCloudTranscriptionBaseUrl || settings.cloudTranscriptionBaseUrl,
    cloudTranscriptionMode: settings.uploadCloudTranscriptionMode || settings.cloudTranscriptionMode,
    transcriptionMode: settings.uploadTranscriptionMode,
  };
}

export const selectEffectiveCleanupProvider = (settings: SettingsFields): string => settings.cleanupProvider;
