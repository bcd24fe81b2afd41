import type { SettingsFields } from '../settings/index.ts';

/** The settings that a dictation reads, each at the moment it needs it. */
export type RecordingSettings = Pick<
  SettingsFields,
  | 'transcriptionMode'
  | 'useLocalWhisper'
  | 'localTranscriptionProvider'
  | 'whisperModel'
  | 'parakeetModel'
  | 'cohereModel'
  | 'allowOpenAIFallback'
  | 'cloudTranscriptionProvider'
  | 'remoteTranscriptionUrl'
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

/** Where the settings come from; `subscribe` calls back after every change and answers its own end. */
export interface SettingsSource {
  get(): RecordingSettings;
  subscribe(listener: (settings: RecordingSettings) => void): () => void;
}
