import { getBaseLanguageCode } from '../../shared/config/languageRegistry.ts';
import { parakeetModels } from '../../shared/config/modelRegistry/speechModels.ts';
import type { SettingsFields } from '../settings/index.ts';

/** Those in which the user dictates that a local speech model doesn't know. Whisper knows them all. */
export function languagesNotHeard(
  { preferredLanguage, spokenLanguages }: Pick<SettingsFields, 'preferredLanguage' | 'spokenLanguages'>,
  model: string,
): readonly string[] {
  const heard = parakeetModels[model]?.supportedLanguages;
  const spoken = preferredLanguage === 'auto' ? spokenLanguages : [preferredLanguage];
  return heard ? spoken.filter((code) => !heard.includes(getBaseLanguageCode(code) ?? '')) : [];
}
