import { PERSONAL } from '../syncPayload.ts';
import { commonId } from './commonId.ts';
import type { FolderWrites, NoteHead } from './folderWrites.ts';
import { lastChangeOf } from './rowPlaces.ts';
import type { StoreGround } from './storeGround.ts';
import { SyncEffects } from './syncEffects.ts';
import { type FolderRow, spaceOf, stableIdOf, syncedNameOf } from './syncedRows.ts';

/**
 * Each of a person's devices forgets a space by itself, and all must land on the same folder. A teammate's must not: he may
 * share his with this person.
 */
const idOfFolderLeftBehind = (space: string, stableId: string, person: string | null): string =>
  commonId('orvane left space', space, stableId, person ?? '');

/** What becomes of a shared folder that this device has no more part in. */
export class LeftSpaces {
  readonly #ground: StoreGround;
  readonly #folders: FolderWrites;

  constructor(ground: StoreGround, folders: FolderWrites) {
    this.#ground = ground;
    this.#folders = folders;
  }

  /** For a folder that nobody else can open: it becomes a personal one, with all that it holds. */
  takeBack(space: string): SyncEffects {
    const { database } = this.#ground;
    return database.quietOperation('Error taking a shared folder back', () => {
      database
        .sql(`
          UPDATE notes SET created_by_user_id = NULL
          WHERE folder_id IN (SELECT id FROM folders WHERE shared_space_id = ?)`)
        .run(space);
      return this.forgetSpace(space, (name) => name);
    });
  }

  /** The folder becomes a personal one. It keeps what this person wrote; the rest goes to Recently deleted. */
  forgetSpace(space: string, nameLeftBehind: (name: string) => string): SyncEffects {
    const { database, rows, records } = this.#ground;
    const effects = new SyncEffects();
    database.quietOperation('Error forgetting a shared folder', () => {
      for (const folder of rows.foldersOfSpace(space)) {
        this.#makePersonal(folder, nameLeftBehind(syncedNameOf(folder).trim() || 'Folder'));
        effects.folders.add(folder.id);
        for (const note of this.#folders.notesOf(folder)) this.#leaveSpace(note, space, effects);
      }
      records.dropSpace(space);
    });
    return effects;
  }

  #makePersonal(folder: FolderRow, name: string): void {
    const { database, rows, records } = this.#ground;
    const isTaken = (local_id: string) =>
      rows.findFolder(local_id) || records.find({ space: PERSONAL, kind: 'folder', local_id })?.seq;
    let stableId = stableIdOf(folder);
    do stableId = idOfFolderLeftBehind(spaceOf(folder), stableId, rows.self);
    while (isTaken(stableId));
    database
      .sql(
        'UPDATE folders SET name = ?, client_folder_id = ?, shared_space_id = NULL, shared_name = NULL WHERE id = ?',
      )
      .run(folder.deleted_at ? name : this.#folders.freeName(name, folder.id), stableId, folder.id);
  }

  #leaveSpace(note: NoteHead, space: string, effects: SyncEffects): void {
    const { places, records, rows } = this.#ground;
    const key = { kind: 'note', local_id: note.client_note_id } as const;
    const shared = records.find({ ...key, space });
    const isKept = note.created_by_user_id === null || note.created_by_user_id === rows.self;
    // To this person's other devices a note written here is a stranger's. Its clock must beat their trashed copy.
    const clock = isKept ? lastChangeOf(shared) : 0;
    records.write({ ...key, space: PERSONAL }, { changed_at: clock, edited: shared?.edited ?? 0 });
    effects.noteWritten(note);
    if (isKept || note.deleted_at !== null) return;
    this.#folders.trashNote(note, effects);
    places.markEvicted(note);
  }
}
