export { getAgentName } from './agentName.ts';
export { bindDocumentLanguage } from './documentLanguage.ts';
export { i18n, textsLoaded, useUiLocale } from './i18n.ts';
export {
  type JobRoute,
  jobRoute,
  providerHasKey,
  type Route,
  type SpeechChoices,
  type SpeechModelJob,
  speechChoicesOf,
  speechRoute,
  splitEngineId,
} from './jobRoute.ts';
export { defaultLanguageModel } from './offeredModels.ts';
export {
  type ResolvedLLMConfig,
  selectEffectiveCleanupProvider,
  selectResolvedLLMConfig,
  selectResolvedMeetingTranscription,
  selectResolvedNoteFormatting,
  selectResolvedUploadTranscription,
} from './resolvedConfig.ts';
export { SettingsProvider, useSettings } from './SettingsProvider.tsx';
export {
  clearMissingLocalModelSelections,
  flushPendingSecretWrites,
  getEffectiveCleanupModel,
  getSettings,
  initializeSettings,
  setResolvedLLMConfig,
  setStringSetting,
  useSettingsStore,
} from './settings.ts';
export {
  PROMPT_KIND_LIST,
  type PromptKind,
  type SettingsFields,
  type SettingsState,
} from './settingsState.ts';
export {
  DEFAULT_POST_MEETING_DIARIZER_ID,
  DEFAULT_POST_MEETING_ENGINE_ID,
} from './table/application.ts';
export { MIC_WARM_HOLD_CHOICES } from './table/dictation.ts';
export { MAX_TRANSLATION_TARGETS } from './table/languageModels.ts';
export { useLocalStorage } from './useLocalStorage.ts';
export { recordWithdrawal, takeWithdrawals, withdrawalStore } from './withdrawals.ts';
