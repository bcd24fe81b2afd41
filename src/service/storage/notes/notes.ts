import type { NoteItem } from '../../../shared/bridge/noteRecords.ts';
import type { Store } from '../store.ts';

export class Notes {
  readonly #store: Store;

  constructor(store: Store) {
    this.#store = store;
  }

  /** Also of notes in Recently deleted: what belongs to one of these notes is kept. */
  getAllNoteIdsIncludingDeleted(): number[] {
    return this.#store.sql<number>('SELECT id FROM notes').pluck().all();
  }

  /** Deleted notes included, so that an import does not bring them back. */
  getNotesBySourcePrefix(prefix: string): Array<Pick<NoteItem, 'id' | 'source_file' | 'deleted_at'>> {
    return this.#store
      .sql<Pick<NoteItem, 'id' | 'source_file' | 'deleted_at'>>(`
        SELECT id, source_file, deleted_at FROM notes WHERE source_file LIKE ? ESCAPE '\\'`)
      .all(`${prefix.replace(/[\\%_]/g, '\\$&')}%`);
  }

  isLive(id: number): boolean {
    const live = this.#store.sql<1>('SELECT 1 FROM notes WHERE id = ? AND deleted_at IS NULL');
    return live.get(id) !== undefined;
  }

  /** Speaker ids of the note's transcript, and who they are. */
  getSpeakerNames(noteId: number): Map<string, string> {
    const names = this.#store.sql<[string, string]>(
      'SELECT speaker_id, display_name FROM speaker_mappings WHERE note_id = ?',
    );
    return new Map(names.raw().all(noteId));
  }
}
