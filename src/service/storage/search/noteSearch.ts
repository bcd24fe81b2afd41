import type { FoundNote, FoundNoteListItem, NoteItem } from '../../../shared/bridge/noteRecords.ts';
import { toNoteListItem } from '../../../shared/notes/notePaging.ts';
import { mapInTurns, turnTaker } from '../../core/inTurns.ts';
import { NOTE_WHEN_SQL } from '../notes/noteList.ts';
import type { Notes } from '../notes/notes.ts';
import type { Store } from '../store.ts';
import { findPlace, firstWordsOf, LINE_LENGTH } from './foundPlace.ts';
import type { SearchedTable, WordSearch } from './wordSearch.ts';

/** Where to look; null looks everywhere. */
export interface SearchScope {
  spaceId: number | null;
  folderId: number | null;
}

/** What a program or a language model reads of it. */
const PASSAGE_LENGTH = 800;

/** From an index of its own, as a note's long texts lie before its times. */
const ofNote = (fact: string) =>
  `(SELECT ${fact} FROM notes INDEXED BY idx_notes_found WHERE id = notes_fts.rowid AND deleted_at IS NULL)`;
/** A title that holds nothing else goes before one that was written later. */
const FITTING_FIRST = `${ofNote('length(title)')} > @length, ${ofNote(NOTE_WHEN_SQL)} DESC`;

export const notesIn = ({ spaceId, folderId }: SearchScope, query: string): SearchedTable => ({
  name: 'notes',
  hasTitle: true,
  condition: `
    rowid + 0 NOT IN (SELECT id FROM notes WHERE deleted_at IS NOT NULL)
    ${spaceId === null ? '' : 'AND rowid + 0 NOT IN (SELECT id FROM notes WHERE space_id < @spaceId OR space_id > @spaceId)'}
    ${folderId === null ? '' : 'AND rowid + 0 IN (SELECT id FROM notes WHERE folder_id = @folderId)'}`,
  scope: { spaceId, folderId, length: query.trim().length },
  order: ({ isOfTitle }) => (isOfTitle ? FITTING_FIRST : 'rank'),
});

/** Finds notes by the words in their titles, texts and transcripts. */
export class NoteSearch {
  readonly #store: Store;
  readonly #words: WordSearch;
  readonly #notes: Pick<Notes, 'getSpeakerNames'>;

  constructor(store: Store, words: WordSearch, notes: Pick<Notes, 'getSpeakerNames'>) {
    this.#store = store;
    this.#words = words;
    this.#notes = notes;
  }

  /**
   * Best first, each with the passage that holds the words, unless its title alone does. They are looked for in dozens of
   * whole transcripts, while others have their turns.
   */
  async searchNotes(
    query: unknown,
    limit = 50,
    spaceId: number | null = null,
    folderId: number | null = null,
  ): Promise<FoundNote[]> {
    const wanted = String(query ?? '');
    const { ids } = await this.#find(wanted, limit, { spaceId, folderId });
    const found = await mapInTurns(ids, (id) => {
      const note = this.#read(id);
      const place = note && findPlace(note, wanted, PASSAGE_LENGTH, this.#notes.getSpeakerNames(id));
      return place ? { ...note, passage: place.text } : (note ?? []);
    });
    return found.flat();
  }

  /** The same as rows of a list. */
  async searchNoteList(query: string, spaceId: number | null = null): Promise<FoundNoteListItem[]> {
    const { ids, holdAll } = await this.#find(query, undefined, { spaceId, folderId: null });
    const rows = await mapInTurns(ids, (id): FoundNoteListItem | [] => {
      const note = this.#read(id);
      if (!note) return [];
      const row = { ...toNoteListItem(note), holdsAll: holdAll };
      const found = findPlace(note, query, LINE_LENGTH);
      return found ? { ...row, found } : { ...row, preview: firstWordsOf(query, note) ?? row.preview };
    });
    return rows.flat();
  }

  /** For who has mistyped a word: of a name, nothing else means the same. */
  async searchRespelled(query: string, spaceId: number | null): Promise<FoundNoteListItem[]> {
    const respelled = this.#words.respell(query);
    if (respelled === null) return [];
    const found = await this.searchNoteList(respelled, spaceId);
    return found.map((note) => ({ ...note, holdsAll: false, respelled }));
  }

  async #find(query: string, limit = 50, scope: SearchScope): Promise<{ ids: number[]; holdAll: boolean }> {
    const endStep = turnTaker();
    const found = this.#store.operation('Error searching notes', () =>
      this.#words.find(notesIn(scope, query), query, limit),
    );
    // Before the notes themselves are read
    await endStep();
    return found;
  }

  #read(id: number): NoteItem | undefined {
    return this.#store.sql<NoteItem>('SELECT * FROM notes WHERE id = ? AND deleted_at IS NULL').get(id);
  }
}
