import { expect, test } from 'vitest';
import { i18n } from '../settings/i18n.ts';
import { folderDisplayName, folderMatchesQuery } from './folderNames.ts';

test.each([
  ['Meetings', 1, 'Riunioni'],
  ['Meetings', 0, 'Meetings'],
  ['Imported', 0, 'Importate'],
  ['Ideas', 0, 'Ideas'],
] as const)(
  'the folder "%s" (built-in: %i) reads "%s" in Italian, and is found by both names',
  async (name, is_default, shown) => {
    await i18n.changeLanguage('it');
    const t = i18n.getFixedT('it');
    const folder = { name, is_default };
    expect(folderDisplayName(folder, t)).toBe(shown);
    expect([name, shown].map((query) => folderMatchesQuery(folder, t, query))).toEqual([true, true]);
  },
);
