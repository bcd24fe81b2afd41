import type { SettingsFields, SpeechChoices } from '../settings/index.ts';
import { speechRoute } from '../settings/jobRoute.ts';

/** The settings that a dictation reads, each at the moment it needs it. */
export type RecordingSettings = Pick<
  SettingsFields,
  | Exclude<keyof SpeechChoices, 'localEngineId'>
  | 'allowOpenAIFallback'
  | 'preferredLanguage'
  | 'translationSourceLanguage'
  | 'translationTargetLanguage'
  | 'chineseScriptPreference'
  | 'customDictionary'
  | 'snippets'
  | 'useCleanupModel'
  | 'useDictationAgent'
  | 'useDictationTranslation'
  | 'autoPasteEnabled'
  | 'showTranscriptionPreview'
  | 'dataRetentionEnabled'
  | 'audioRetentionDays'
  | 'saveDiscardedTranscriptions'
  | 'microphoneSelectionMode'
  | 'preferBuiltInMic'
  | 'selectedMicDeviceId'
  | 'selectedMicDeviceLabel'
  | 'micWarmHoldSeconds'
>;

/** The choice may have moved elsewhere since this computer began to listen. */
export const localModelOf = (settings: RecordingSettings): string =>
  speechRoute({ ...settings, transcriptionMode: 'local' }).model;

/** Where the settings come from; `subscribe` calls back after every change and answers its own end. */
export interface SettingsSource {
  get(): RecordingSettings;
  subscribe(listener: (settings: RecordingSettings) => void): () => void;
}
