import type { TranslationTree } from './translationTree.ts';

const PLURAL_FORM = /_(zero|one|two|few|many|other)$/;
const COUNTED = /^\{\{(count|value|formatted)\}\}$/;

export function textsByPath(tree: TranslationTree, path: readonly string[] = []): Map<string, string> {
  return new Map(
    Object.entries(tree).flatMap(([name, text]) =>
      typeof text === 'string'
        ? [[[...path, name].join('.'), text] as const]
        : [...textsByPath(text, [...path, name])],
    ),
  );
}

/** Values that the text waits for, and its links. A plural form may say the number in words. */
function marksOf(path: string, text: string): string {
  const marks = text.match(/\{\{[^}]*\}\}|<link>|<\/link>/g) ?? [];
  return marks
    .filter((mark) => !(COUNTED.test(mark) && PLURAL_FORM.test(path)))
    .sort()
    .join(' ');
}

const pluralForms = (language: string) => new Intl.PluralRules(language).resolvedOptions().pluralCategories;

const plainPath = (path: string) => path.replace(PLURAL_FORM, '');

/** English texts that the language lacks, and shows in English. */
export function missingTexts(english: TranslationTree, translation: TranslationTree): string[] {
  const own = new Set([...textsByPath(translation).keys()].map(plainPath));
  return [...textsByPath(english).keys()].filter((path) => !own.has(plainPath(path)));
}

/** What is wrong with the texts that a language has, measured by the English ones. These are checked the same way. */
export function wrongTexts(
  english: TranslationTree,
  translation: TranslationTree,
  language: string,
): string[] {
  const originals = textsByPath(english);
  const texts = textsByPath(translation);
  const originalOf = (path: string) =>
    [path, `${plainPath(path)}_other`, plainPath(path)].find((candidate) => originals.has(candidate));
  const isCounted = (path: string) => PLURAL_FORM.test(path) && originals.has(`${plainPath(path)}_other`);
  const counted = new Set([...texts.keys()].filter(isCounted).map(plainPath));
  const forms = [...counted].flatMap((path) => pluralForms(language).map((form) => `${path}_${form}`));
  const incomplete = forms.filter((path) => !texts.has(path)).map((path) => `${path} is missing`);
  const wrong = [...texts].flatMap(([path, text]) => {
    const original = originalOf(path);
    if (original === undefined) return [`${path} has no English text`];
    const marks = marksOf(path, originals.get(original) ?? '');
    return marksOf(path, text) === marks ? [] : [`${path} must hold exactly: ${marks || 'no marks'}`];
  });
  return [...incomplete, ...wrong];
}
