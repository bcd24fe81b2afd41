import type { NoteItem } from '../../../shared/bridge/noteRecords.ts';
import { LIST_ORDER, LISTED_NOTES, noteListFilter } from '../notes/noteList.ts';
import type { Store } from '../store.ts';
import { isUnspaced, matchWords, searchWords } from './noteSearchQuery.ts';

/** Where to look; null looks everywhere. */
export interface SearchScope {
  spaceId: number | null;
  folderId: number | null;
}

/**
 * The ids of the best matches. Few notes are deleted or lie in another space, so it is cheaper to leave those out than
 * to look each match up. The sum keeps SQLite from asking the index for one note after the other.
 */
const bestMatches = ({ spaceId, folderId }: SearchScope): string => `
  SELECT rowid AS id, bm25(notes_fts) AS score FROM notes_fts
  WHERE notes_fts MATCH @match AND rowid + 0 NOT IN (SELECT id FROM notes WHERE deleted_at IS NOT NULL)
    ${spaceId === null ? '' : 'AND rowid + 0 NOT IN (SELECT id FROM notes WHERE space_id < @spaceId OR space_id > @spaceId)'}
    ${folderId === null ? '' : 'AND rowid + 0 IN (SELECT id FROM notes WHERE folder_id = @folderId)'}
  ORDER BY score LIMIT @limit`;

/** Finds notes by the words in their titles and texts. */
export class NoteSearch {
  readonly #store: Store;

  constructor(store: Store) {
    this.#store = store;
  }

  /** Best first. Each word of the query must begin a word of the note. */
  searchNotes(
    query: unknown,
    limit = 50,
    spaceId: number | null = null,
    folderId: number | null = null,
  ): NoteItem[] {
    // The index counts each word against each: a pasted text that repeats itself would take it minutes.
    const words = [...new Set(searchWords(query))];
    if (words.length === 0) return [];
    return this.#store.operation('Error searching notes', () => {
      const scope = { spaceId, folderId };
      const matches = this.#store.sql<NoteItem>(`
        SELECT notes.* FROM (${bestMatches(scope)}) best JOIN notes USING (id) ORDER BY best.score`);
      const found = matches.all({ ...scope, match: matchWords(words), limit });
      if (found.length >= limit || !words.some(isUnspaced)) return found;
      return [...found, ...this.#findInsideWords(words, found, limit - found.length, scope)];
    });
  }

  /**
   * The index takes a whole Chinese clause for one word, and so finds only what a clause begins with. This reads the
   * notes themselves, newest first.
   */
  #findInsideWords(
    words: readonly string[],
    found: readonly NoteItem[],
    limit: number,
    scope: SearchScope,
  ): NoteItem[] {
    const spaced = words.filter((word) => !isUnspaced(word));
    const patterns = words.filter(isUnspaced).map((word) => `%${word.replaceAll('_', '\\_')}%`);
    const notes = this.#store.sql<NoteItem>(`
      SELECT * FROM ${LISTED_NOTES} WHERE ${noteListFilter(scope)}
        AND id NOT IN (SELECT value FROM json_each(@found))
        ${spaced.length > 0 ? 'AND id IN (SELECT rowid FROM notes_fts WHERE notes_fts MATCH @match)' : ''}
        AND NOT EXISTS (SELECT 1 FROM json_each(@patterns) WHERE (title LIKE value ESCAPE '\\'
          OR content LIKE value ESCAPE '\\' OR enhanced_content LIKE value ESCAPE '\\') IS NOT TRUE)
      ORDER BY ${LIST_ORDER} LIMIT @limit`);
    return notes.all({
      ...scope,
      patterns: JSON.stringify(patterns),
      match: matchWords(spaced),
      found: JSON.stringify(found.map(({ id }) => id)),
      limit,
    });
  }
}
