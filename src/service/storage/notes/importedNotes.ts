/*
 * Adds notes from other applications to the private space, either many at once or one by one. Both
 * ways use the same INSERT, which skips an id that is already stored, so an import can be repeated
 * without doubling or changing notes. `importNotes` settles the folder first and then writes all
 * rows in one operation, while `createImportedNote` checks its input, inserts and reads the stored
 * note back. The two lookups let a caller find out beforehand what has been imported, deleted
 * notes included.
 */
import { SqliteError } from 'better-sqlite3';
import type { NoteItem, NoteType, TranscriptMeta } from '../../../shared/bridge/noteRecords.ts';
import type { Store } from '../store.ts';
import type { Containers } from './containers.ts';
import { fitsTranscriptMeta, META_TOO_LARGE } from './meetingNotes.ts';
import { isNoteType } from './noteList.ts';

/** A note of another application. Its id there keeps a second import from adding it again. */
export interface ImportedNoteRow {
  clientNoteId: string;
  title: string;
  content: string;
  sourceFile: string | null;
  /** JSON text, like `participants`. */
  transcript: string | null;
  participants: string | null;
  /** In the database's form. Null: now. */
  createdAt: string | null;
}

/**
 * Has no `content`: `createImportedNote` stores an empty text whatever it is given.
 */
export interface ImportedNote extends Pick<ImportedNoteRow, 'clientNoteId' | 'sourceFile' | 'title'> {
  autoTitle?: string | null;
  noteType?: NoteType;
  transcript?: string | null;
  participants?: string | null;
  calendarEventId?: string | null;
  audioDurationSeconds?: number | null;
  createdAt?: string | null;
  transcriptMeta?: TranscriptMeta | null;
}

/**
 * Each row ends up in exactly one place, so `imported`, `skipped` and the length of `errors` add
 * up to the number of rows.
 */
interface ImportResult {
  success: true;
  imported: number;
  skipped: number;
  folderId: number | null;
  /** Of the notes that were added, in their order. */
  noteIds: number[];
  errors: Array<{ clientNoteId: string; error: string }>;
}

/** A full or broken disk is nothing that the next row could do better. */
const isFaultOfRow = (error: unknown): error is Error =>
  error instanceof TypeError || (error instanceof SqliteError && error.code.startsWith('SQLITE_CONSTRAINT'));

/**
 * On a known id nothing is written and no id is returned, which is how both callers tell an added
 * note from a stored one. The given time goes into both `created_at` and `updated_at`; without
 * one, both get the current time.
 */
const INSERT = `
  INSERT INTO notes (
    client_note_id, source_file, title, content, note_type, folder_id, space_id, transcript, participants,
    auto_title, calendar_event_id, audio_duration_seconds, transcript_meta, created_at, updated_at)
  VALUES (
    @clientNoteId, @sourceFile, @title, @content, @noteType, @folderId, @spaceId, @transcript, @participants,
    @autoTitle, @calendarEventId, @audioDurationSeconds, @transcriptMeta,
    COALESCE(@createdAt, CURRENT_TIMESTAMP), COALESCE(@createdAt, CURRENT_TIMESTAMP))
  ON CONFLICT (client_note_id) DO NOTHING RETURNING id`;

/**
 * The statement names these parameters, and better-sqlite3 throws when an object lacks a named
 * one. Spread first, so that real values replace the nulls.
 */
const NOTHING_MORE = {
  autoTitle: null,
  calendarEventId: null,
  audioDurationSeconds: null,
  transcriptMeta: null,
};

/** Notes that come from other applications, with the time that they have there. A stored note is never changed. */
export class ImportedNotes {
  readonly #store: Store;
  readonly #containers: Containers;

  constructor(store: Store, containers: Containers) {
    this.#store = store;
    this.#containers = containers;
  }

  importNotes(
    rows: readonly ImportedNoteRow[],
    { noteType = 'meeting', folderName = 'Imported' }: { noteType?: NoteType; folderName?: string } = {},
  ): ImportResult {
    const spaceId = this.#containers.getPrivateSpaceId();
    // Settled in an operation of its own before the rows, so trouble with the folder costs the
    // folder and not the import.
    const folderId = this.#importFolder(folderName, noteType, spaceId);
    const place = { spaceId, folderId, noteType };
    return this.#store.operation('Error importing notes', () => {
      const result: ImportResult = {
        success: true,
        imported: 0,
        skipped: 0,
        folderId,
        noteIds: [],
        errors: [],
      };
      const insert = this.#store.sql<number>(INSERT).pluck();
      for (const row of rows) {
        try {
          // `place` comes last, so a row cannot bring its own space, folder or type.
          const id = insert.get({ ...NOTHING_MORE, ...row, ...place });
          // No id came back: the note is stored already, perhaps as a deleted one, or the same id
          // stood earlier in `rows`.
          if (id === undefined) result.skipped++;
          else result.noteIds.push(id);
        } catch (error) {
          // Thrown on, the error leaves the operation and undoes the rows before it. A broken
          // constraint or a value that cannot be bound undoes only its own row, and the loop goes
          // on.
          if (!isFaultOfRow(error)) throw error;
          result.errors.push({ clientNoteId: row.clientNoteId, error: error.message });
        }
      }
      result.imported = result.noteIds.length;
      return result;
    });
  }

  createImportedNote(imported: ImportedNote): { success: true; created: boolean; note: NoteItem | null } {
    const { clientNoteId, transcriptMeta, noteType = 'meeting' } = imported;
    // Two notes with an empty id would count as the same one, and the second would be lost as
    // already stored.
    if (typeof clientNoteId !== 'string' || !clientNoteId) throw new Error('Missing clientNoteId');
    // Measured as the JSON text that is stored: `{ pins: [1] }` becomes `{"pins":[1]}`. The check
    // comes before the insert, so nothing is written when it fails.
    const meta = transcriptMeta ? JSON.stringify(transcriptMeta) : null;
    if (meta !== null && !fitsTranscriptMeta(meta)) throw new Error(META_TOO_LARGE);

    // A missing type has become `meeting` above; only one that is given but unknown falls back to
    // `personal`.
    const type = isNoteType(noteType) ? noteType : 'personal';
    const spaceId = this.#containers.getPrivateSpaceId();
    const id = this.#store.sql<number>(INSERT).pluck();
    // The fields after `...imported` must stay after it. They replace the raw type and the
    // metadata object, which SQLite could not bind, and keep the content empty.
    const added = id.get({
      ...NOTHING_MORE,
      transcript: null,
      participants: null,
      createdAt: null,
      ...imported,
      content: '',
      noteType: type,
      spaceId,
      folderId: spaceId === null ? null : this.#containers.defaultFolderIdFor(type, spaceId),
      transcriptMeta: meta,
    });
    // Looked up by the client id, because a skipped insert returns no row id. This finds the new
    // note or the one that was there before.
    const note = this.#store.sql<NoteItem>('SELECT * FROM notes WHERE client_note_id = ?').get(clientNoteId);
    return { success: true, created: added !== undefined, note: note ?? null };
  }

  /** Which of these the database holds, deleted notes included. */
  getExistingClientNoteIds(clientNoteIds: readonly string[]): string[] {
    // The ids travel as one JSON text in a single parameter, so their number meets no limit on
    // parameters and quotes in them stay data.
    return this.#store.operation('Error checking client note ids', () =>
      this.#store
        .sql<string>(
          'SELECT client_note_id FROM notes WHERE client_note_id IN (SELECT value FROM json_each(?))',
        )
        .pluck()
        .all(JSON.stringify(clientNoteIds)),
    );
  }

  /** Deleted notes included, so that an import does not bring them back. */
  getNotesBySourcePrefix(prefix: string): Array<Pick<NoteItem, 'id' | 'source_file' | 'deleted_at'>> {
    // Puts a backslash before `%`, `_` and the backslash itself, so that they match literally:
    // `other:1_` becomes `other:1\_%`. An empty prefix matches each note that has a source file.
    return this.#store
      .sql<Pick<NoteItem, 'id' | 'source_file' | 'deleted_at'>>(`
        SELECT id, source_file, deleted_at FROM notes WHERE source_file LIKE ? ESCAPE '\\'`)
      .all(`${prefix.replace(/[\\%_]/g, '\\$&')}%`);
  }

  /** Null, the root of the space, when there is no such folder and none can be made. */
  #importFolder(name: string, noteType: NoteType, spaceId: number | null): number | null {
    const sentence = 'Import folder resolution failed; importing without a folder';
    try {
      return this.#store.operation(sentence, () => {
        // Only a live folder counts. After the user has deleted the import folder, the next import
        // makes a new one.
        const folder = this.#containers.findLiveFolder(name, spaceId);
        // Nobody has chosen to show others what comes from another application
        if (folder?.shared_space_id) return this.#containers.defaultFolderIdFor(noteType, folder.space_id);
        return (folder ?? this.#containers.createFolder(name, spaceId).folder)?.id ?? null;
      });
    } catch {
      // The import goes on without a folder.
      return null;
    }
  }
}
