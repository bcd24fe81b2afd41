/** The settings that a dictation reads, at the moment it needs them. */
export interface RecordingSettings {
  useLocalWhisper: boolean;
  localTranscriptionProvider: string;
  whisperModel: string;
  parakeetModel: string;
  cohereModel: string;
  preferredLanguage: string;
  translationSourceLanguage: string;
  translationTargetLanguage: string;
  chineseScriptPreference: string;
  customDictionary: readonly string[];
  snippets: readonly { trigger: string; replacement: string }[];
  useCleanupModel: boolean;
  useDictationAgent: boolean;
  useDictationTranslation: boolean;
  autoPasteEnabled: boolean;
  showTranscriptionPreview: boolean;
  audioCuesEnabled: boolean;
  dataRetentionEnabled: boolean;
  audioRetentionDays: number;
  saveDiscardedTranscriptions: boolean;
  microphoneSelectionMode: string;
  preferBuiltInMic: boolean;
  selectedMicDeviceId: string;
  selectedMicDeviceLabel: string;
  micWarmHoldSeconds: number;
}

/** Where the settings come from; `subscribe` calls back after every change and answers its own end. */
export interface SettingsSource {
  get(): RecordingSettings;
  subscribe(listener: (settings: RecordingSettings) => void): () => void;
}
