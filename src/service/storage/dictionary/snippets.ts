/*
 * Keeps the snippets table in step with the list that a caller hands over, and reads it back in
 * the order of the ids. A new list is first cleaned into a map by key, then compared with the
 * stored rows grouped by the same key. Rows that are no longer needed are deleted, and the rest
 * are updated in place or inserted, so a snippet that stays keeps its id and thereby its place.
 */
import { randomUUID } from 'node:crypto';
import type { Snippet } from '../../../shared/bridge/dictionary.ts';
import type { Store } from '../store.ts';
import { trimmed } from '../values.ts';
import { entryKey, rowsByKey } from './rowsByKey.ts';

/** In UTF-16 code units. */
const MAX_SNIPPET_TRIGGER_LENGTH = 100;

interface SnippetRow extends Snippet {
  id: number;
  /** A mark that earlier versions left in place of deleting the row. */
  deleted_at: string | null;
}

/** By key; the first entry of a trigger wins. */
function usableSnippets(snippets: unknown): Map<string, Snippet> {
  const usable = new Map<string, Snippet>();
  // The type promises snippets, but the list comes from a window, so a null entry or a missing
  // field has to pass through here without throwing.
  for (const entry of Array.isArray(snippets) ? snippets : []) {
    const trigger = trimmed(entry?.trigger);
    const replacement = trimmed(entry?.replacement);
    const key = entryKey(trigger);
    if (!trigger || !replacement || trigger.length > MAX_SNIPPET_TRIGGER_LENGTH || usable.has(key)) continue;
    usable.set(key, { trigger, replacement });
  }
  return usable;
}

/** Spoken triggers that dictation expands into longer texts. */
export class Snippets {
  readonly #store: Store;

  constructor(store: Store) {
    this.#store = store;
  }

  getSnippets(): Snippet[] {
    return this.#store.operation('Error getting snippets', () =>
      this.#store
        .sql<Snippet>('SELECT trigger, replacement FROM snippets WHERE deleted_at IS NULL ORDER BY id')
        .all(),
    );
  }

  /** Replaces them all. Those that stay keep their place. */
  setSnippets(snippets: readonly Snippet[]): { success: true } {
    const wanted = usableSnippets(snippets);
    return this.#store.operation('Error setting snippets', () => {
      const rows = this.#rows();
      for (const [key, same] of rows) {
        // For a wanted trigger the first row stays to be reused, even a marked one, and its
        // doubles go. For an unwanted one the live rows go, while marked rows stay, as
        // `getSnippets` doesn't show them.
        const superfluous = wanted.has(key) ? same.slice(1) : same.filter((row) => row.deleted_at === null);
        for (const { id } of superfluous) this.#store.sql('DELETE FROM snippets WHERE id = ?').run(id);
      }
      for (const [key, snippet] of wanted) this.#put(snippet, rows.get(key)?.[0]);
      return { success: true };
    });
  }

  /** Of the rows of one trigger, a live one comes first. */
  #rows(): Map<string, [SnippetRow, ...SnippetRow[]]> {
    // The condition is 0 for a live row and 1 for a marked one, so a live row with id 4 comes
    // before a marked one with id 3.
    const rows = this.#store.sql<SnippetRow>(
      'SELECT id, trigger, replacement, deleted_at FROM snippets ORDER BY deleted_at IS NOT NULL, id',
    );
    return rowsByKey(rows.all(), ({ trigger }) => trigger);
  }

  #put({ trigger, replacement }: Snippet, row: SnippetRow | undefined): void {
    if (!row) {
      this.#store
        .sql('INSERT INTO snippets (trigger, replacement, client_snippet_id) VALUES (?, ?, ?)')
        .run(trigger, replacement, randomUUID());
    } else if (row.deleted_at !== null || row.trigger !== trigger || row.replacement !== replacement) {
      // Clears the mark as well, so a deleted snippet returns under its old id. An unchanged live
      // row never gets here and keeps its `updated_at`.
      this.#store
        .sql(`
          UPDATE snippets SET trigger = ?, replacement = ?, deleted_at = NULL, updated_at = CURRENT_TIMESTAMP
          WHERE id = ?`)
        .run(trigger, replacement, row.id);
    }
  }
}
