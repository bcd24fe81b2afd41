import type {
  NoteListItem,
  NotesPage,
  NotesPageQuery,
  NoteViewCounts,
} from '../../../shared/bridge/noteRecords.ts';
import type { Store } from '../store.ts';
import { positiveIdOrNull, sanitizeNoteCursor } from '../values.ts';
import {
  isNoteType,
  LIST_ORDER,
  LISTED_NOTES,
  NOTE_LIST_COLUMNS,
  NOTE_WHEN_SQL,
  type NoteFilter,
  noteListFilter,
} from './noteList.ts';

const NOTE_PAGE_DEFAULT = 100;
const NOTE_PAGE_MAX = 1000;

export const pageSize = (limit: unknown): number =>
  Math.min(positiveIdOrNull(limit) ?? NOTE_PAGE_DEFAULT, NOTE_PAGE_MAX);

const AFTER_CURSOR = `AND ${NOTE_WHEN_SQL} <= @when AND (${NOTE_WHEN_SQL} < @when OR id < @id)`;

type NoteKind = 'meeting' | 'note';
const isKind = (value: unknown): value is NoteKind => value === 'meeting' || value === 'note';

/** Live notes, newest first. */
export class NoteLists {
  readonly #store: Store;

  constructor(store: Store) {
    this.#store = store;
  }

  /** A space without a folder means its notes outside any folder. */
  getNotes(
    noteType: string | null = null,
    limit = 100,
    folderId: number | null = null,
    spaceId: number | null = null,
  ): NoteListItem[] {
    return this.#store.operation('Error getting notes', () =>
      this.#rows({ noteType, folderId, spaceId, rootOnly: true }, limit),
    );
  }

  /** Of the same notes, for work that reads them whole, one after the other. */
  getNoteIds(noteType: string | null = null, limit = 100, folderId: number | null = null): number[] {
    return this.#store.operation('Error getting note ids', () =>
      this.#rows<{ id: number }>({ noteType, folderId, rootOnly: true }, limit, 'id').map(({ id }) => id),
    );
  }

  /** In folders or not. */
  getNotesForSpace(spaceId: number | null, limit = 50): NoteListItem[] {
    return this.#store.operation('Error getting notes for space', () => this.#rows({ spaceId }, limit));
  }

  getNotesByKind(kind: NoteKind, limit = 100): NoteListItem[] {
    return this.#rows({ kind }, limit);
  }

  /** Pages go on after the last note shown: each edit moves a note up, so an offset would skip or repeat some. */
  getNotesPage(query: { [Field in keyof NotesPageQuery]?: unknown }): NotesPage {
    const filter: NoteFilter = {
      folderId: positiveIdOrNull(query.folderId),
      spaceId: positiveIdOrNull(query.spaceId),
      rootOnly: query.rootOnly === true,
      kind: isKind(query.kind) ? query.kind : null,
      noteType: isNoteType(query.noteType) ? query.noteType : null,
    };
    const size = pageSize(query.limit);
    const cursor = sanitizeNoteCursor(query.cursor);
    const passing = noteListFilter(filter);
    const found = this.#store.sql<NoteListItem>(`
      SELECT ${NOTE_LIST_COLUMNS} FROM ${LISTED_NOTES} WHERE ${passing} ${cursor ? AFTER_CURSOR : ''}
      ORDER BY ${LIST_ORDER} LIMIT @limit`);
    const total = this.#store.sql<number>(`SELECT COUNT(*) FROM ${LISTED_NOTES} WHERE ${passing}`).pluck();

    // One more row than asked for tells whether another page follows.
    const rows = found.all({ ...filter, ...cursor, limit: size + 1 });
    const items = rows.slice(0, size);
    const last = rows.length > size ? items.at(-1) : undefined;
    return {
      items,
      nextCursor: last ? { when: last.sort_when, id: last.id } : null,
      total: total.get(filter) ?? 0,
    };
  }

  getNoteViewCounts(): NoteViewCounts {
    const counts = this.#store.sql<NoteViewCounts>(`
      SELECT COUNT(*) FILTER (WHERE note_type = 'meeting') AS meetings,
        COUNT(*) FILTER (WHERE note_type <> 'meeting') AS notes,
        (SELECT COUNT(*) FROM notes WHERE deleted_at IS NOT NULL) AS deleted
      FROM ${LISTED_NOTES} WHERE deleted_at IS NULL`);
    return counts.get() as NoteViewCounts;
  }

  /** Which notes lie there, among the candidates when there are some. In no order. */
  getNoteIdsInScope(
    spaceId: number | null = null,
    folderId: number | null = null,
    candidateIds: readonly number[] | null = null,
  ): number[] {
    if (candidateIds?.length === 0) return [];
    const candidates = candidateIds ? 'AND id IN (SELECT value FROM json_each(@candidates))' : '';
    return this.#store.operation('Error getting scoped note ids', () =>
      this.#store
        .sql<number>(
          `SELECT id FROM ${LISTED_NOTES} WHERE ${noteListFilter({ spaceId, folderId })} ${candidates}`,
        )
        .pluck()
        .all({ spaceId, folderId, candidates: JSON.stringify(candidateIds) }),
    );
  }

  #rows<Row = NoteListItem>(filter: NoteFilter, limit: number, columns = NOTE_LIST_COLUMNS): Row[] {
    const rows = this.#store.sql<Row>(`
      SELECT ${columns} FROM ${LISTED_NOTES} WHERE ${noteListFilter(filter)} ORDER BY ${LIST_ORDER} LIMIT @limit`);
    return rows.all({ ...filter, limit });
  }
}
