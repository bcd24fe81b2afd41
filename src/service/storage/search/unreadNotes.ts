import type { Store } from '../store.ts';

/** A note whose words or place changed since the index of meanings has read it. It may be gone by now. */
interface UnreadNote {
  note_id: number;
  /** In seconds. */
  changed_at: number;
}

/** Triggers write it, so it holds the changes of every writer, also after a quit. */
export class UnreadNotes {
  readonly #store: Store;

  constructor(store: Store) {
    this.#store = store;
  }

  /** The first notes that nobody has changed for a while. A clock that was put back makes none wait. */
  rested(restSeconds: number, limit: number): UnreadNote[] {
    const rested = this.#store.sql<UnreadNote>(`
      SELECT * FROM unread_notes
      WHERE changed_at <= unixepoch('subsec') - ? OR changed_at > unixepoch('subsec')
      ORDER BY note_id DESC LIMIT ?`);
    return rested.all(restSeconds, limit);
  }

  isEmpty(): boolean {
    return this.#store.sql('SELECT 1 FROM unread_notes LIMIT 1').get() === undefined;
  }

  /** What was changed while it was read stays. */
  markRead(notes: readonly UnreadNote[]): void {
    this.#store.operation('Error marking notes as read', () => {
      const remove = this.#store.sql('DELETE FROM unread_notes WHERE note_id = ? AND changed_at = ?');
      for (const { note_id, changed_at } of notes) remove.run(note_id, changed_at);
    });
  }
}
