import type { FolderItem, NoteItem } from '../../../shared/bridge/noteRecords.ts';
import type { Fields } from '../../../shared/looseJson.ts';
import { parseDbTimestamp } from '../../../shared/storage/dbTimestamp.ts';
import type { Store } from '../../storage/store.ts';
import { bySpeakerId, fieldsIn, type SpeakerName } from '../noteFields.ts';
import { PERSONAL, PERSONAL_TARGET, type SyncRecordPayload } from '../syncPayload.ts';
import type { RecordKey } from './syncRecords.ts';
import type { KnownFields, UnknownFields } from './unknownFields.ts';

/** A built-in folder is the same on every device by its name. */
export const DEFAULT_PREFIX = 'default:';

export interface FolderRow extends FolderItem {
  shared_space_id: string | null;
  /** Its name for the team. The local one differs where that was taken here. */
  shared_name: string | null;
}

export interface NoteRow extends NoteItem {
  /** Null for a note made here, empty for one that first came from a shared folder. */
  created_by_user_id: string | null;
}

interface LocalPayload {
  /** Null when there is no such row. */
  payload: SyncRecordPayload | null;
  rowTimeMs: number | null;
}

interface Dated {
  created_at: string | null;
  updated_at: string | null;
}

export const isBuiltInId = (stableId: string): boolean => stableId.startsWith(DEFAULT_PREFIX);

export const stableIdOf = (folder: FolderRow): string =>
  folder.is_default ? DEFAULT_PREFIX + folder.name : folder.client_folder_id;

export const spaceOf = (folder: FolderRow | null): string => folder?.shared_space_id ?? PERSONAL;

export const syncedNameOf = (folder: FolderRow): string =>
  (folder.shared_space_id && folder.shared_name) || folder.name;

const timesOf = (row: Dated & { deleted_at: string | null }) => ({
  createdAt: row.created_at,
  editedAt: row.updated_at,
  deletedAt: row.deleted_at,
});

/** Reads the rows that sync, by their stable ids, and says what their records hold on this device. */
export class SyncedRows {
  /** The signed-in user, whom a moved marker names. */
  self: string | null = null;
  readonly #store: Store;
  readonly #unknown: UnknownFields;

  constructor(store: Store, unknown: UnknownFields) {
    this.#store = store;
    this.#unknown = unknown;
  }

  /** In Recently deleted or not, like every row that is found here. */
  folder(id: number | null): FolderRow | null {
    return this.#store.sql<FolderRow>('SELECT * FROM folders WHERE id = ?').get(id) ?? null;
  }

  findFolder(stableId: string): FolderRow | null {
    const [condition, value] = isBuiltInId(stableId)
      ? ['is_default = 1 AND name = ?', stableId.slice(DEFAULT_PREFIX.length)]
      : ['is_default = 0 AND client_folder_id = ?', stableId];
    return this.#foldersWhere(condition, value)[0] ?? null;
  }

  /** One is expected. A live one comes first. */
  foldersOfSpace(space: string): FolderRow[] {
    return this.#foldersWhere('shared_space_id = ?', space);
  }

  sharedFolders(): FolderRow[] {
    return this.#foldersWhere('shared_space_id IS NOT NULL');
  }

  findNote(stableId: string): NoteRow | null {
    return this.#store.sql<NoteRow>('SELECT * FROM notes WHERE client_note_id = ?').get(stableId) ?? null;
  }

  /** Null for a record of another kind, too. */
  noteOf({ kind, local_id }: Pick<RecordKey, 'kind' | 'local_id'>): NoteRow | null {
    return kind === 'note' ? this.findNote(local_id) : null;
  }

  /** Without those in Recently deleted. */
  countNotes(): number {
    return this.#store.sql<number>('SELECT COUNT(*) FROM notes WHERE deleted_at IS NULL').pluck().get() ?? 0;
  }

  spaceOfNote(note: NoteRow): string {
    return spaceOf(this.folder(note.folder_id));
  }

  /** Where it stands whole. */
  spaceOfRow(row: Pick<RecordKey, 'kind' | 'local_id'>): string {
    if (row.kind === 'folder') return spaceOf(this.findFolder(row.local_id));
    const note = this.noteOf(row);
    return note ? this.spaceOfNote(note) : PERSONAL;
  }

  speakersOf(noteId: number): SpeakerName[] {
    return this.#store
      .sql<SpeakerName>(
        'SELECT speaker_id AS id, display_name AS name, source FROM speaker_mappings WHERE note_id = ?',
      )
      .all(noteId)
      .sort(bySpeakerId);
  }

  payloadOf(key: RecordKey): LocalPayload {
    const found = this.#contentOf(key);
    if (!found) return { payload: null, rowTimeMs: null };
    const [row, fields] = found;
    return {
      payload: {
        ...(fields.movedTo ? fields : this.#unknown.addTo(key, fields)),
        kind: key.kind,
        id: key.local_id,
      },
      rowTimeMs: parseDbTimestamp(row.updated_at || row.created_at)?.getTime() ?? null,
    };
  }

  /** All of a note that travels to this space, but for where it lies. */
  noteFields(note: NoteRow, space = PERSONAL): Fields {
    return { ...fieldsIn(space, note), createdAt: note.created_at, speakers: this.speakersOf(note.id) };
  }

  #contentOf({ kind, local_id, space }: RecordKey): [Dated, Fields] | null {
    if (kind === 'folder') return this.#folderContent(local_id, space);
    if (kind === 'note') return this.#noteContent(local_id, space);
    if (space !== PERSONAL) return null;
    if (kind === 'dictionary') {
      const row = this.#entry('custom_dictionary', 'word', local_id);
      return (
        row && [row, { word: row.word, source: row.source ?? 'manual' } satisfies KnownFields<'dictionary'>]
      );
    }
    const row = this.#entry('snippets', 'trigger', local_id);
    return (
      row && [row, { trigger: row.trigger, replacement: row.replacement } satisfies KnownFields<'snippet'>]
    );
  }

  #folderContent(stableId: string, space: string): [Dated, Fields] | null {
    const folder = this.findFolder(stableId);
    if (!folder) return null;
    if (spaceOf(folder) !== space) return [folder, this.#marker(folder)];
    const { is_default, sort_order } = folder;
    const fields = {
      name: syncedNameOf(folder),
      isDefault: is_default === 1,
      sortOrder: sort_order,
      ...timesOf(folder),
    } satisfies KnownFields<'folder'>;
    return [folder, fields];
  }

  #noteContent(stableId: string, space: string): [Dated, Fields] | null {
    const note = this.findNote(stableId);
    if (!note) return null;
    const folder = this.folder(note.folder_id);
    const folderId = folder && stableIdOf(folder);
    // Teammates read markers, so none names a personal folder.
    if (spaceOf(folder) !== space)
      return [note, this.#marker(folder, folder?.shared_space_id ? { folderId } : {})];
    return [note, this.wholeNote(note, space)];
  }

  wholeNote(note: NoteRow, space: string): Fields {
    const folder = this.folder(note.folder_id);
    const [folderId, folderName] = [folder && stableIdOf(folder), folder && syncedNameOf(folder)];
    return { ...this.noteFields(note, space), folderId, folderName };
  }

  /** What stays behind in a space that a row has left. */
  #marker(folder: FolderRow | null, more: Fields = {}): Fields {
    return { movedTo: { space: spaceOf(folder) || PERSONAL_TARGET, by: this.self, ...more } };
  }

  /** By SQLite's own `lower`, as in the triggers. With another one a row could be missed, and go out as a delete. */
  #entry(table: string, column: string, stableId: string): (Dated & Fields) | null {
    const rows = this.#store.sql<Dated & Fields>(
      `SELECT * FROM ${table} WHERE lower(${column}) = ? AND deleted_at IS NULL ORDER BY id`,
    );
    return rows.get(stableId) ?? null;
  }

  #foldersWhere(condition: string, ...values: unknown[]): FolderRow[] {
    return this.#store
      .sql<FolderRow>(`SELECT * FROM folders WHERE ${condition} ORDER BY deleted_at IS NOT NULL, id`)
      .all(...values);
  }
}
