export { bindDocumentLanguage } from './documentLanguage.ts';
export { i18n, useUiLocale } from './i18n.ts';
export type { PromptKind, SettingsFields, SettingsState } from './settingsState.ts';
export { getSettings, useSettingsStore } from './settingsStore.ts';
export { MIC_WARM_HOLD_CHOICES, type Snippet } from './table/dictation.ts';
