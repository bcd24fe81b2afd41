/*
 * Lists the settings that one bulk change may touch and derives the types of those changes from
 * the same lists. The bulk actions walk the lists at run time, so a name added here is both
 * accepted by the type and written.
 */
import { PROVIDER_KEYS, type SecretStoreKey } from '../../shared/config/secretSlots.ts';
import type { SettingKey, StoredSettings } from './table/index.ts';

/**
 * `as const` keeps the exact names for the types below, and `satisfies` refuses a name that is no
 * setting.
 */
export const TRANSCRIPTION_SETTINGS = [
  'useLocalWhisper',
  'uiLanguage',
  'whisperModel',
  'localTranscriptionProvider',
  'parakeetModel',
  'cohereModel',
  'allowOpenAIFallback',
  'allowLocalFallback',
  'fallbackWhisperModel',
  'preferredLanguage',
  'chineseScriptPreference',
  'cloudTranscriptionProvider',
  'cloudTranscriptionModel',
  'cloudTranscriptionBaseUrl',
  'cloudTranscriptionMode',
  'customDictionary',
  'snippets',
  'assemblyAiStreaming',
  'showTranscriptionPreview',
] as const satisfies SettingKey[];

export const CLEANUP_SETTINGS = [
  'useCleanupModel',
  'useDictationAgent',
  'cleanupModel',
  'cleanupProvider',
  'cleanupCloudBaseUrl',
  'cleanupCloudMode',
  'cleanupRemoteUrl',
] as const satisfies SettingKey[];

export const API_KEYS = [
  ...PROVIDER_KEYS.map(({ storeKey }) => storeKey),
  'cortiClientId',
  'cortiClientSecret',
  'customTranscriptionApiKey',
  'cleanupCustomApiKey',
] as const satisfies ReadonlyArray<SecretStoreKey | 'cortiClientId'>;

export type TranscriptionChange = Partial<Pick<StoredSettings, (typeof TRANSCRIPTION_SETTINGS)[number]>>;
/**
 * The key is joined on by hand, as it is not in the list of clean-up settings and is stored
 * separately.
 */
export type CleanupChange = Partial<
  Pick<StoredSettings, (typeof CLEANUP_SETTINGS)[number]> & { cleanupCustomApiKey: string }
>;
export type ApiKeyChange = Partial<Record<(typeof API_KEYS)[number], string>>;
