import { type SettingsFields, selectResolvedLLMConfig } from '../../settings/index.ts';
import { inferScope, type ScopeInference } from './scopeInference.ts';

export const resolveDictationTranslationInference = (settings: SettingsFields): ScopeInference =>
  inferScope(
    selectResolvedLLMConfig(settings, 'dictationTranslation'),
    settings.useDictationTranslation && settings.translationTargetLanguage.trim() !== '',
  );
