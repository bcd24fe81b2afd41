import { randomUUID } from 'node:crypto';
import { isUnseenByTeam } from '../../storage/notes/unseenByTeam.ts';
import { PERSONAL, TOMBSTONE_HASH } from '../syncPayload.ts';
import type { StoreGround } from './storeGround.ts';
import type { SyncEffects } from './syncEffects.ts';
import { DEFAULT_PREFIX, type FolderRow, isBuiltInId, type NoteRow } from './syncedRows.ts';

const NAMELESS = 'Folder';

export type NoteHead = Pick<
  NoteRow,
  'id' | 'client_note_id' | 'note_type' | 'deleted_at' | 'created_by_user_id'
>;

/** What sync does to folders, whichever record asks for it. All of it is part of the caller's operation. */
export class FolderWrites {
  readonly #ground: StoreGround;

  constructor(ground: StoreGround) {
    this.#ground = ground;
  }

  /** Every row lies in it; a team's space shows only through its folder. */
  get homeId(): number {
    return this.#ground.database.containers.getPrivateSpaceId() ?? 0;
  }

  defaultFolderFor(noteType: string): number | null {
    return this.#ground.database.containers.defaultFolderIdFor(noteType, this.homeId);
  }

  notesOf(folder: FolderRow): NoteHead[] {
    return this.#ground.database
      .sql<NoteHead>(
        'SELECT id, client_note_id, note_type, deleted_at, created_by_user_id FROM notes WHERE folder_id = ?',
      )
      .all(folder.id);
  }

  /** The wanted name, or the first one with a number behind it that no other live folder has. */
  freeName(wanted: string, ownId?: number): string {
    const base = wanted.trim() || NAMELESS;
    for (let number = 1; ; number++) {
      const name = number === 1 ? base : `${base} (${number})`;
      const holder = this.#ground.database.containers.findLiveFolder(name, this.homeId);
      if (!holder || holder.id === ownId) return name;
    }
  }

  rename(folderId: number, name: string, effects: SyncEffects): void {
    this.#ground.database.sql('UPDATE folders SET name = ? WHERE id = ?').run(name, folderId);
    effects.folders.add(folderId);
  }

  /** For a folder without a row: it is not still to come, but was deleted for good. */
  wasDeleted(stableId: string, space: string): boolean {
    const record = this.#ground.records.find({ space, kind: 'folder', local_id: stableId });
    return record !== null && (record.dirty === 1 || record.body_hash === TOMBSTONE_HASH);
  }

  /** For a folder that is named before its own record has come. It is clean, so that record simply overwrites it. */
  placeholder(stableId: string, wantedName: string, space: string, effects: SyncEffects): FolderRow {
    const { database, records } = this.#ground;
    const isBuiltIn = isBuiltInId(stableId);
    const name = isBuiltIn ? stableId.slice(DEFAULT_PREFIX.length) : this.freeName(wantedName);
    const namesake = database.containers.findLiveFolder(name, this.homeId);
    if (namesake) this.rename(namesake.id, this.freeName(name), effects);
    const folder = database
      .sql<FolderRow>(`
        INSERT INTO folders (name, is_default, sort_order, space_id, client_folder_id, shared_space_id, shared_name)
        SELECT ?, ?, COALESCE(MAX(sort_order), 0) + 1, ?, ?, ?, ? FROM folders RETURNING *`)
      .get(
        name,
        Number(isBuiltIn),
        this.homeId,
        isBuiltIn ? randomUUID() : stableId,
        space || null,
        space === PERSONAL ? null : wantedName || name,
      ) as FolderRow;
    records.write({ space, kind: 'folder', local_id: stableId }, { dirty: 0, changed_at: 0 });
    effects.folders.add(folder.id);
    return folder;
  }

  /** The one folder of a team's space. A folder that is named but lives elsewhere here is never taken over. */
  folderOfSpace(space: string, reference: string, name: string, effects: SyncEffects): FolderRow {
    const { rows } = this.#ground;
    const named = rows.findFolder(reference);
    const standing = named?.shared_space_id === space ? named : rows.foldersOfSpace(space)[0];
    if (standing) return standing;
    const stableId = reference && !named && !isBuiltInId(reference) ? reference : randomUUID();
    const wasDeleted = this.wasDeleted(stableId, space);
    const folder = this.placeholder(stableId, name, space, effects);
    if (wasDeleted) this.trash(folder, effects);
    return folder;
  }

  /**
   * Its notes get their own 30 days in Recently deleted, whenever the folder was deleted. Nobody on the team has deleted one that
   * they never had.
   */
  trash(folder: FolderRow, effects: SyncEffects): void {
    const { database } = this.#ground;
    for (const note of this.notesOf(folder))
      if (!note.deleted_at && isUnseenByTeam(database, { ...note, folder_id: folder.id }))
        this.moveNote(note, this.defaultFolderFor(note.note_type), effects);
    database
      .sql('UPDATE folders SET deleted_at = CURRENT_TIMESTAMP WHERE id = ? AND deleted_at IS NULL')
      .run(folder.id);
    const trashed = database.sql<number>(
      'UPDATE notes SET deleted_at = CURRENT_TIMESTAMP WHERE folder_id = ? AND deleted_at IS NULL RETURNING id',
    );
    for (const id of trashed.pluck().all(folder.id)) effects.noteWritten({ id, deleted_at: null });
    effects.folders.add(folder.id);
  }

  /** Its notes stay as they are. */
  restore({ id, name }: FolderRow, effects: SyncEffects): void {
    this.rename(id, this.freeName(name), effects);
    this.#ground.database.sql('UPDATE folders SET deleted_at = NULL WHERE id = ?').run(id);
  }

  /** No note goes with it. */
  remove(folder: FolderRow, newFolderOf: (note: NoteHead) => number | null, effects: SyncEffects): void {
    const { database } = this.#ground;
    for (const note of this.notesOf(folder)) this.moveNote(note, newFolderOf(note), effects);
    database.containers.deleteConversationsWhere('folder_id = ?', folder.id);
    database.sql('DELETE FROM folders WHERE id = ?').run(folder.id);
    effects.folders.add(folder.id);
  }

  moveNote(note: NoteHead, folderId: number | null, effects: SyncEffects): void {
    this.#ground.database.sql('UPDATE notes SET folder_id = ? WHERE id = ?').run(folderId, note.id);
    effects.noteWritten(note);
  }

  /** It keeps its transcript and its recordings: nothing that is pulled removes a note. */
  trashNote(note: NoteHead, effects: SyncEffects): void {
    this.#ground.database.deletedNotes.deleteNotes([note.id]);
    effects.noteWritten(note);
  }
}
