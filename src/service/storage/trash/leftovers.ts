import type { Containers } from '../notes/containers.ts';
import type { Store } from '../store.ts';
import type { DeletedNotes } from './deletedNotes.ts';

/** How an earlier cloud service marked what was on its way out with its folder. */
const PENDING = "sync_status = 'folder_delete_pending'";
const PENDING_FOLDERS = `(SELECT id FROM folders WHERE ${PENDING})`;

export interface PurgedLeftovers {
  noteIds: number[];
  /** Of dictations. */
  transcriptionIds: number[];
}

/** What earlier versions only marked as deleted, and notes whose time in Recently deleted is over. */
export class Leftovers {
  readonly #store: Store;
  readonly #containers: Containers;
  readonly #deletedNotes: DeletedNotes;

  constructor(store: Store, containers: Containers, deletedNotes: DeletedNotes) {
    this.#store = store;
    this.#containers = containers;
    this.#deletedNotes = deletedNotes;
  }

  /** Of the notes in Recently deleted, those whose time was over at the time `until`. */
  purgeTombstones(until = Date.now()): PurgedLeftovers {
    return this.#store.quietOperation('Error purging tombstones', () => {
      const pendingNotes = this.#purgePendingFolders();
      this.#moveUnreachableNotes();
      const noteIds = [...pendingNotes, ...this.#deletedNotes.purgeExpiredDeletedNotes(until)];
      this.#containers.deleteConversationsWhere(`deleted_at IS NOT NULL OR ${PENDING}`);
      const transcriptionIds = this.#ids(
        'DELETE FROM transcriptions WHERE deleted_at IS NOT NULL RETURNING id',
      );
      for (const table of ['custom_dictionary', 'snippets', 'analytics_events']) {
        this.#store.sql(`DELETE FROM ${table} WHERE deleted_at IS NOT NULL`).run();
      }
      this.#store.sql("DELETE FROM spaces WHERE kind <> 'private'").run();
      this.#store.sql('DELETE FROM optimistic_folder_delete_rows').run();
      return { noteIds, transcriptionIds };
    });
  }

  #purgePendingFolders(): number[] {
    // With "OR" in place of "UNION" SQLite would use neither index, and read every transcript at each start.
    const noteIds = this.#ids(`
      SELECT id FROM notes WHERE ${PENDING} UNION SELECT id FROM notes WHERE folder_id IN ${PENDING_FOLDERS}`);
    this.#deletedNotes.hardDeleteNotes(noteIds);
    this.#containers.deleteConversationsWhere(`folder_id IN ${PENDING_FOLDERS}`);
    this.#store.sql(`DELETE FROM folders WHERE ${PENDING}`).run();
    return noteIds;
  }

  /** No list shows a live note of a deleted folder. It gets its own 30 days, whenever the folder was deleted. */
  #moveUnreachableNotes(): void {
    this.#store
      .sql(`
        UPDATE notes SET deleted_at = CURRENT_TIMESTAMP WHERE deleted_at IS NULL
          AND folder_id IN (SELECT id FROM folders WHERE deleted_at IS NOT NULL)`)
      .run();
  }

  #ids(sql: string): number[] {
    return this.#store.sql<number>(sql).pluck().all();
  }
}
