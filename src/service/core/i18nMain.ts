import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { type BackendModule, createInstance } from 'i18next';
import { mergeTexts } from '../../locales/translationTree.ts';
import type { Translate } from '../../shared/translate.ts';
import { normalizeUiLanguage, type UiLanguage } from '../../shared/uiLanguage.ts';
import { applicationFolders } from './processes/applicationFolders.ts';

/** A language is read when it is first spoken. */
const textFiles: BackendModule = {
  type: 'backend',
  init: () => undefined,
  read(language, _namespace, answer) {
    const { resources, source } = applicationFolders();
    const places = [...(resources === null ? [] : [resources]), join(source, 'src')];
    const folder = places.map((place) => join(place, 'locales', language, 'translation')).find(existsSync);
    const areas = folder ? readdirSync(folder).map((area) => join(folder, area)) : [];
    answer(null, mergeTexts(areas.map((file) => JSON.parse(readFileSync(file, 'utf8')))));
  },
};

/** The texts that the service shows itself: titles, menus, dialogs and messages about hotkeys. */
export const i18nMain = createInstance();
void i18nMain.use(textFiles).init({
  // The files are read at once, so the first look-up already finds them.
  initAsync: false,
  load: 'currentOnly',
  lng: normalizeUiLanguage(process.env.UI_LANGUAGE),
  fallbackLng: 'en',
  interpolation: { escapeValue: false },
  returnEmptyString: false,
  returnNull: false,
});

export const translate: Translate = (key, values) => i18nMain.t(key, values);

/** Answers the language that any tag stands for, and speaks it from the next text on. */
export function changeLanguage(tag: string): UiLanguage {
  const language = normalizeUiLanguage(tag);
  if (language !== i18nMain.language) void i18nMain.changeLanguage(language);
  return language;
}
