/*
 * Compares a translation with English and answers a list of complaints, empty if there are none.
 * Both trees are flattened to dotted paths first. Texts that are lacking lead the list, then come
 * those that English doesn't know or whose placeholders and links differ.
 */
import type { TranslationTree } from '../translationTree.ts';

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

/** What is wrong with a language's texts, measured by the English ones. English itself is checked the same way. */
export function checkTranslation(
  english: TranslationTree,
  translation: TranslationTree,
  language: string,
): string[] {
  const originals = textsByPath(english);
  const texts = textsByPath(translation);
  // A form that English lacks is measured by the English other form, or else by its single text:
  // notes_few by notes_other.
  const originalOf = (path: string) => {
    const plain = path.replace(PLURAL_FORM, '');
    return [path, `${plain}_other`, plain].find((candidate) => originals.has(candidate));
  };
  // For Russian, notes_one and notes_other each ask for notes_one, notes_few, notes_many and
  // notes_other. The Set below drops the doubles.
  const wanted = [...originals.keys()].flatMap((path) =>
    PLURAL_FORM.test(path)
      ? pluralForms(language).map((form) => path.replace(PLURAL_FORM, `_${form}`))
      : [path],
  );
  const missing = [...new Set(wanted)].filter((path) => !texts.has(path)).map((path) => `${path} is missing`);
  const wrong = [...texts].flatMap(([path, text]) => {
    const original = originalOf(path);
    if (original === undefined) return [`${path} has no English text`];
    // The English marks are taken under the translation's path, so that a plural form drops the
    // count on both sides.
    const marks = marksOf(path, originals.get(original) ?? '');
    return marksOf(path, text) === marks ? [] : [`${path} must hold exactly: ${marks || 'no marks'}`];
  });
  return [...missing, ...wrong];
}
