/*
 * Holds the translations against the English texts, and the English texts against the source code.
 * The languages are loaded before any test is declared, because describe.each and test.each need
 * them at that moment. The first tests go through the real texts, and the last group tries the
 * checks themselves on small made-up trees.
 */
import { describe, expect, test } from 'vitest';
import { UNNAMED_MEETINGS, UNNAMED_NOTES } from '../shared/storage/regenerableNoteTitle.ts';
import { SUPPORTED_UI_LANGUAGES } from '../shared/uiLanguage.ts';
import { missingTexts, textsByPath, wrongTexts } from './checkTranslation.ts';
import { ENGLISH, loadLanguage } from './index.ts';
import type { TranslationTree } from './translationTree.ts';

const english = ENGLISH.translation;
const sources = import.meta.glob<string>(['../**/*.{ts,tsx}', '!../**/*.test.{ts,tsx}'], {
  query: '?raw',
  import: 'default',
  eager: true,
});

const areas = import.meta.glob<TranslationTree>('./*/translation/*.json', { import: 'default', eager: true });
const languages = await Promise.all(
  SUPPORTED_UI_LANGUAGES.map(async (language) => [language, await loadLanguage(language)] as const),
).then((all) => all.flatMap(([language, texts]) => (texts ? [[language, texts] as const] : [])));

describe.each(languages)('the texts of %s', (language, { translation }) => {
  // One that is missing shows in English, and only keeps the packages from being made.
  test('are right, as far as they are there', () => {
    expect(wrongTexts(english, translation, language)).toEqual([]);
  });

  test('each stand in one file, so that none hides another', () => {
    const paths = Object.entries(areas)
      .filter(([file]) => file.startsWith(`./${language}/`))
      .flatMap(([, area]) => [...textsByPath(area).keys()]);
    const merged = textsByPath(translation);
    // delete answers true only the first time, so a path that a second file holds too stays in the
    // list. A text whose place a group has taken was never in the map, and stays as well.
    expect(paths.filter((path) => !merged.delete(path))).toEqual([]);
  });
});

test('a new note is known as one without a name after each change of the language', () => {
  const named = (path: string) => languages.map(([, { translation }]) => textsByPath(translation).get(path));
  // The list may hold more titles than these, but the present one of each language must be among
  // them.
  expect(UNNAMED_NOTES).toEqual(expect.arrayContaining(named('notes.list.untitledNote')));
  expect(UNNAMED_MEETINGS).toEqual(expect.arrayContaining(named('notes.list.newMeeting')));
});

test('every text that the code names exists in English', () => {
  const texts = new Set(textsByPath(english).keys());
  // Code names a counted text without its ending, so a path notes is good if English has
  // notes_other.
  const isText = (path: string) => texts.has(path) || texts.has(`${path}_other`);
  const groups = new Set([...texts].map((path) => path.slice(0, path.lastIndexOf('.'))));
  // Sees only paths in single quotes with at least one dot. One that is put together at run time
  // goes unnoticed.
  const inCall = /\bt\(\s*'(\w+(?:\.\w+)+)'/g;
  // Takes a quoted string for a path if it starts with a top-level English group and has two or
  // more parts after it, as notes.list.newMeeting does.
  const inTable = new RegExp(`'((?:${Object.keys(english).join('|')})(?:\\.\\w+){2,})'`, 'g');
  const missing = Object.entries(sources).flatMap(([file, source]) => {
    const named = (pattern: RegExp) => [...source.matchAll(pattern)].map(([, path = '']) => path);
    const unknown = [
      ...named(inCall).filter((path) => !isText(path)),
      // A table may name a group, and leave its parts to the code that reads it.
      ...named(inTable).filter((path) => !isText(path) && !groups.has(path)),
    ];
    return unknown.map((path) => `${file}: ${path}`);
  });
  expect(missing).toEqual([]);
});

test.each(languages)('the prompts of %s keep what the code fills in', (_language, { prompts }) => {
  // Only the first placeholder of each prompt is compared. To toEqual, undefined is the same as a
  // key that isn't there.
  const placeholders = Object.entries(prompts).map(([name, text]) => [name, text.match(/\{\{\w+\}\}/g)?.[0]]);
  expect(Object.fromEntries(placeholders)).toEqual({
    cleanupPrompt: '{{agentName}}',
    dictionarySuffix: undefined,
    fullPrompt: '{{agentName}}',
    screenContextSuffix: undefined,
    translatePrompt: '{{targetLanguage}}',
  });
});

describe('a translation is measured by the English texts', () => {
  const original = {
    greeting: 'Hello {{name}}',
    help: 'See the <link>guide</link>',
    notes_one: '{{count}} note in {{folder}}',
    notes_other: '{{count}} notes in {{folder}}',
    total: '{{count}} in all',
  };

  test('accepts the plural forms of its own language, also where English has one text for all', () => {
    // notes_few is measured by the English notes_other, and total_one by total. English has no
    // total_other, so the other Russian forms of total aren't demanded.
    const russian = {
      greeting: 'Привет, {{name}}',
      help: 'См. <link>справку</link>',
      notes_few: '{{count}} заметки в {{folder}}',
      notes_many: '{{count}} заметок в {{folder}}',
      notes_one: 'Одна заметка в {{folder}}',
      notes_other: '{{count}} заметки в {{folder}}',
      total: 'Всего {{count}}',
      total_one: 'Всего одна',
    };
    expect([missingTexts(original, russian), wrongTexts(original, russian, 'ru')]).toEqual([[], []]);
  });

  test('names every fault', () => {
    const german = {
      greeting: 'Hallo {{nmae}}',
      help: 'Siehe Anleitung',
      notes_one: '{{count}} Notiz',
      extra: 'Mehr',
    };
    // notes_other isn't named here, since notes_one already shows that the language has this text.
    expect(missingTexts(original, german)).toEqual(['total']);
    // Lacking plural forms come first, then the rest in the order of the German texts. Marks are
    // sorted, which puts the closing link before the opening one.
    expect(wrongTexts(original, german, 'de')).toEqual([
      'notes_other is missing',
      'greeting must hold exactly: {{name}}',
      'help must hold exactly: </link> <link>',
      'notes_one must hold exactly: {{folder}}',
      'extra has no English text',
    ]);
  });
});
