import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { silentLogger } from '../../../shared/logger.ts';
import { fakeHub } from '../../core/hub/testing/fakeHub.ts';
import { DatabaseManager } from '../databaseManager.ts';
import type { FileOwner } from '../files/fileOwner.ts';
import type { NoteFileOwners } from '../files/noteFileOwners.ts';
import { MarkdownMirror } from '../mirror/markdownMirror.ts';
import { noteDocument } from '../mirror/noteDocument.ts';
import { createNotes } from '../notes/createNotes.ts';
import { createTrash } from '../trash/createTrash.ts';
import type { MeetingAudio } from '../trash/meetingAudio.ts';
import { idleNeighbours, signedOutAccount } from './idleNeighbours.ts';

/** One file a note. */
export class Recordings implements Pick<MeetingAudio, 'sweepPurged'> {
  readonly #folder: string;
  readonly #owners: NoteFileOwners;

  constructor(userData: string, { noteFileOwners }: DatabaseManager) {
    this.#folder = join(userData, 'meeting-audio');
    this.#owners = noteFileOwners;
    mkdirSync(this.#folder, { recursive: true });
  }

  save(noteId: number): void {
    writeFileSync(join(this.#folder, this.#owners.nameOf(noteId) ?? ''), 'sound');
  }

  owners(): FileOwner[] {
    return readdirSync(this.#folder).map((name) => this.#owners.ownerOf(name));
  }

  async sweepPurged(): Promise<void> {
    const purged = readdirSync(this.#folder).filter((name) => this.#owners.ownerOf(name) === null);
    for (const name of purged) rmSync(join(this.#folder, name), { force: true });
  }
}

/**
 * Notes as the application keeps them, with all that follows from a change. Whatever writes to the disk when notes
 * change belongs among the neighbours here, and what must hold of it in `faultsOf` below.
 */
export function startStorage(userData: string) {
  const logger = silentLogger;
  const database = new DatabaseManager({ userData, logger });
  const recordings = new Recordings(userData, database);
  const { hub, call } = fakeHub();
  const mirror = new MarkdownMirror({ database, userData, translate: (key) => key, logger });
  const { effects } = createNotes({
    userData,
    database,
    neighbours: { ...idleNeighbours, files: mirror },
    hub,
    logger,
  });
  const { trash, stop } = createTrash({
    database,
    userData,
    effects,
    meetingAudio: recordings,
    dictationAudio: { deleteRecordings: () => ({ success: true }) },
    noteRestored: () => undefined,
    account: signedOutAccount,
    hub,
    logger,
  });
  return {
    database,
    recordings,
    trash,
    call,
    /** What a window does as soon as it opens. */
    async enableFiles() {
      mirror.enable();
      await mirror.open();
    },
    stop() {
      stop();
      mirror.stop();
      database.db?.close();
    },
  };
}

/** Paths and texts of the notes' files, as they stand there and as the database wants them. */
export function noteFilesOf(userData: string, { notes, noteLists, containers }: DatabaseManager) {
  const root = join(userData, 'notes');
  const found = readdirSync(root, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map(({ parentPath, name }) => join(parentPath, name));
  const live = noteLists.getNoteIdsInScope().flatMap((id) => notes.getNote(id) ?? []);
  const wanted = live.map((note) => {
    const folderName = containers.getFolderName(note.folder_id);
    return [join(root, folderName, `${note.id}-meeting.md`), noteDocument(note, folderName)];
  });
  return {
    found: Object.fromEntries(found.map((path) => [path, readFileSync(path, 'utf8')])),
    wanted: Object.fromEntries(wanted),
  };
}

/** Each finds what no finished operation of the writer leaves behind. */
const FAULTS: Readonly<Record<string, string>> = {
  'live note in a deleted folder': `
    SELECT n.id FROM notes n JOIN folders f ON f.id = n.folder_id
    WHERE n.deleted_at IS NULL AND f.deleted_at IS NOT NULL`,
  'live folder whose notes are all deleted': `
    SELECT f.id FROM folders f JOIN notes n ON n.folder_id = f.id WHERE f.deleted_at IS NULL
    GROUP BY f.id HAVING COUNT(*) = COUNT(n.deleted_at)`,
  'deleted folder that no note can bring back':
    'SELECT id FROM folders WHERE deleted_at IS NOT NULL AND id NOT IN (SELECT folder_id FROM notes)',
  'note without its chat': `
    SELECT id FROM notes WHERE id NOT IN
      (SELECT c.note_id FROM agent_conversations c JOIN agent_messages m ON m.conversation_id = c.id)`,
  'chat without its note': 'SELECT id FROM agent_conversations WHERE note_id NOT IN (SELECT id FROM notes)',
  'note without its speaker': 'SELECT id FROM notes WHERE id NOT IN (SELECT note_id FROM speaker_mappings)',
  'row that points at nothing': 'SELECT * FROM pragma_foreign_key_check',
  'broken file': "SELECT * FROM pragma_integrity_check WHERE integrity_check <> 'ok'",
};

/** What a writer said before it was killed. */
export interface Progress {
  /** Notes that were stored, with a recording. */
  stored: Set<number>;
  /** Those of them that may have been purged. */
  doomed: Set<number>;
}

/** What is not whole on the disk, before any start could mend it. */
export function faultsOf(userData: string, { stored, doomed }: Progress): unknown[] {
  const database = new DatabaseManager({ userData, logger: silentLogger });
  // Throws when the search index is broken
  database.sql("INSERT INTO notes_fts (notes_fts) VALUES ('integrity-check')").run();
  const existing = new Set(database.notes.getAllNoteIdsIncludingDeleted());
  const recorded = new Set(new Recordings(userData, database).owners());
  const rows: Record<string, unknown[]> = {
    ...Object.fromEntries(Object.entries(FAULTS).map(([fault, sql]) => [fault, database.sql(sql).all()])),
    'lost note': [...stored].filter((id) => !existing.has(id) && !doomed.has(id)),
    'note without its recording': [...stored].filter((id) => existing.has(id) && !recorded.has(id)),
  };
  database.db?.close();
  return Object.entries(rows).filter(([, found]) => found.length > 0);
}
