import { attempt } from '../../../shared/attempt.ts';
import type { Store } from '../store.ts';
import { positiveIdOrNull } from '../values.ts';
import { asFileName } from './fileNames.ts';
import { type FileOwner, fileOwner } from './fileOwner.ts';

export type FileOwners = Pick<NoteFileOwners, 'nameOf' | 'ownerOf'>;

/** For files that no other database ever meets. */
export const ownersByNumber: FileOwners = {
  nameOf: String,
  ownerOf: (name) => positiveIdOrNull(Number(name)) ?? undefined,
};

/**
 * Whose the files are that lie beside the database. The number of a note doesn't say it: an empty database, an older
 * backup or another device gives it to another note.
 */
export class NoteFileOwners {
  readonly #store: Store;
  /** A note keeps its identity, and a damaged database may not be able to say it any more. */
  readonly #names = new Map<number, string>();

  constructor(store: Store) {
    this.#store = store;
  }

  /** What the files of a note are called. Null for a note that is gone. */
  nameOf(noteId: number): string | null {
    const find = () =>
      this.#store.sql<string>('SELECT client_note_id FROM notes WHERE id = ?').pluck().get(noteId);
    const found = attempt(find, this.#names.get(noteId));
    if (found === undefined) return null;
    this.#names.set(noteId, found);
    return asFileName(found);
  }

  ownerOf(name: string): FileOwner {
    return fileOwner(this.#store, 'notes', name);
  }
}
