import { dictionaryMembers } from '../../../shared/bridge/dictionary.ts';
import { only } from '../../../shared/bridge/member.ts';
import { boundDictionaryAdditions } from '../../../shared/storage/dictionaryImport.ts';
import type { Hub } from '../../core/hub/hub.ts';
import type { Dictionary } from './dictionary.ts';
import type { Snippets } from './snippets.ts';

const members = only(
  dictionaryMembers,
  'getDictionary',
  'setDictionary',
  'applyDictionaryChanges',
  'getSnippets',
  'setSnippets',
);

/** A page's mistake must not read as an empty list, which would delete everything. */
function requireList(value: unknown, name: string): void {
  if (!Array.isArray(value)) throw new Error(`${name} must be an array`);
}

/** The window that writes reads back itself, and the others follow its settings: nothing is pushed. */
export function registerDictionaryChannels(
  hub: Hub,
  { dictionary, snippets }: { dictionary: Dictionary; snippets: Snippets },
): void {
  hub.handle(members, {
    getDictionary: () => dictionary.getDictionary(),
    setDictionary: (_window, words) => {
      requireList(words, 'words');
      return dictionary.setDictionary(words);
    },
    applyDictionaryChanges: (_window, { add = [], remove = [] }) => {
      requireList(add, 'add');
      requireList(remove, 'remove');
      return dictionary.applyDictionaryChanges({ add: boundDictionaryAdditions(add), remove });
    },
    getSnippets: () => snippets.getSnippets(),
    setSnippets: (_window, list) => {
      requireList(list, 'snippets');
      return snippets.setSnippets(list);
    },
  });
}
