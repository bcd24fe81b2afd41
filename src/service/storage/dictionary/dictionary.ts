import { randomUUID } from 'node:crypto';
import type { Store } from '../store.ts';
import { entryKey, rowsByKey } from './rowsByKey.ts';

/** Added by the user, or learned from the user's corrections. */
type WordSource = 'manual' | 'learned';

interface DictionaryRow {
  id: number;
  word: string;
  source: WordSource;
  /** A mark that earlier versions left in place of deleting the row. */
  deleted_at: string | null;
}
type SameWord = [DictionaryRow, ...DictionaryRow[]];

/** In the order of first occurrence; the first spelling of a word wins. */
function distinctWords(words: unknown): string[] {
  const distinct = new Map<string, string>();
  for (const entry of Array.isArray(words) ? words : []) {
    const word = typeof entry === 'string' ? entry.trim() : '';
    if (word && !distinct.has(entryKey(word))) distinct.set(entryKey(word), word);
  }
  return [...distinct.values()];
}

/** Words and names that speech recognition and clean-up should know. */
export class Dictionary {
  readonly #store: Store;

  constructor(store: Store) {
    this.#store = store;
  }

  getDictionary(): string[] {
    return this.#store.operation('Error getting dictionary', () =>
      this.#store
        .sql<string>('SELECT word FROM custom_dictionary WHERE deleted_at IS NULL ORDER BY id')
        .pluck()
        .all(),
    );
  }

  /** Leaves words alone that it does not name, so a window with an old list destroys nothing. */
  applyDictionaryChanges(
    { add, remove }: { add?: readonly string[]; remove?: readonly string[] },
    source: WordSource = 'manual',
  ): { success: true; added: number; removed: number } {
    const additions = distinctWords(add);
    const wanted = new Set(additions.map(entryKey));
    const removals = distinctWords(remove).filter((word) => !wanted.has(entryKey(word)));
    return this.#store.operation('Error applying dictionary changes', () => {
      const rows = this.#rows();
      return {
        success: true,
        removed: removals.filter((word) => this.#remove(rows.get(entryKey(word)))).length,
        added: additions.filter((word) => this.#add(word, rows.get(entryKey(word)), source)).length,
      };
    });
  }

  /** Replaces the whole dictionary. Words that stay keep their place. */
  setDictionary(words: readonly string[], source: WordSource = 'manual'): { success: true } {
    const list = distinctWords(words);
    const wanted = new Set(list.map(entryKey));
    return this.#store.operation('Error setting dictionary', () => {
      const rows = this.#rows();
      for (const [key, same] of rows) if (!wanted.has(key)) this.#remove(same);
      for (const word of list) this.#add(word, rows.get(entryKey(word)), source);
      return { success: true };
    });
  }

  /** Of the rows of one word, a live one comes first. */
  #rows(): Map<string, SameWord> {
    const rows = this.#store.sql<DictionaryRow>(
      'SELECT id, word, source, deleted_at FROM custom_dictionary ORDER BY deleted_at IS NOT NULL, id',
    );
    return rowsByKey(rows.all(), ({ word }) => word);
  }

  /** Whether the word was there. */
  #remove(rows: SameWord | undefined): boolean {
    if (!rows || rows[0].deleted_at !== null) return false;
    this.#delete(rows);
    return true;
  }

  /** Whether the word is new. The latest spelling wins, and what the user added never turns into a learned word. */
  #add(word: string, rows: SameWord | undefined, source: WordSource): boolean {
    if (!rows) {
      this.#store
        .sql(`
          INSERT INTO custom_dictionary (word, source, client_dict_id, updated_at)
          VALUES (?, ?, ?, CURRENT_TIMESTAMP)`)
        .run(word, source, randomUUID());
      return true;
    }
    const [row, ...doubles] = rows;
    this.#delete(doubles);
    const next = source === 'manual' ? source : row.source;
    // A row that is not written keeps its time, so sync sees real changes only.
    if (row.deleted_at === null && row.word === word && row.source === next) return false;
    this.#store
      .sql(`
        UPDATE custom_dictionary SET word = ?, source = ?, deleted_at = NULL, updated_at = CURRENT_TIMESTAMP
        WHERE id = ?`)
      .run(word, next, row.id);
    return row.deleted_at !== null;
  }

  #delete(rows: readonly DictionaryRow[]): void {
    for (const { id } of rows) this.#store.sql('DELETE FROM custom_dictionary WHERE id = ?').run(id);
  }
}
