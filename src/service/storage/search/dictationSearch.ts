import type { FoundTranscription, TranscriptionItem } from '../../../shared/bridge/history.ts';
import type { Store } from '../store.ts';
import { densestPlace, LINE_LENGTH } from './foundPlace.ts';
import type { SearchedTable, WordSearch } from './wordSearch.ts';

const DICTATIONS: SearchedTable = {
  name: 'transcriptions',
  hasTitle: false,
  // In this order SQLite looks at no more rows than are wanted
  condition: `EXISTS (SELECT 1 FROM transcriptions
    WHERE id = transcriptions_fts.rowid AND deleted_at IS NULL AND status <> 'discarded')`,
  order: () => 'rowid DESC',
};

/** Finds dictations of any age by their words. */
export class DictationSearch {
  readonly #store: Store;
  readonly #words: WordSearch;

  constructor(store: Store, words: WordSearch) {
    this.#store = store;
    this.#words = words;
  }

  /** The newest first, where they hold the words equally. */
  searchTranscriptions(query: string, limit = 20): FoundTranscription[] {
    return this.#store.operation('Error searching transcriptions', () => {
      const row = this.#store.sql<TranscriptionItem>('SELECT * FROM transcriptions WHERE id = ?');
      const { ids, holdAll } = this.#words.find(DICTATIONS, query, limit);
      return ids
        .flatMap((id) => row.get(id) ?? [])
        .map((found) => ({
          ...found,
          holdsAll: holdAll,
          passage: densestPlace(found.text, query, LINE_LENGTH)?.text,
        }));
    });
  }
}
