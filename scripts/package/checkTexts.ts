// Refuses packages in which a language would show some of its texts in English.
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { missingTexts } from '../../src/locales/checkTranslation.ts';
import { mergeTexts } from '../../src/locales/translationTree.ts';
import { SUPPORTED_UI_LANGUAGES } from '../../src/shared/uiLanguage.ts';

/**
 * Merges all files of a language's folder, each of which must be JSON. A language without a folder
 * brings no areas instead of an error.
 */
function textsOf(language: string) {
  const folder = `src/locales/${language}/translation`;
  const areas = existsSync(folder) ? readdirSync(folder) : [];
  return mergeTexts(areas.map((area) => JSON.parse(readFileSync(`${folder}/${area}`, 'utf8'))));
}

const english = textsOf('en');
/**
 * Each gap is listed with its language in front, so one run shows all that is left to translate.
 */
const missing = SUPPORTED_UI_LANGUAGES.flatMap((language) =>
  missingTexts(english, textsOf(language)).map((path) => `${language}: ${path}`),
);
if (missing.length > 0) {
  console.error(`These texts are still to be translated:\n${missing.join('\n')}`);
  process.exitCode = 1;
}
