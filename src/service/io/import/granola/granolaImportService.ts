/*
 * Lets the user pick CSV files, shows what an import would bring, and stores it on a second call.
 * The preview parses the files and leaves the resulting rows in the service; run takes those rows
 * without reading a file again. Copies and the search index follow after the notes are stored, and
 * a failure while reindexing is only logged. Both public methods turn failures into an error code,
 * so the caller gets a result rather than an exception.
 */
import { readFile, stat } from 'node:fs/promises';
import { basename } from 'node:path';
import type { GranolaPreview } from '../../../../shared/bridge/imports.ts';
import { decodeText } from '../../../../shared/decodeText.ts';
import type { Logger } from '../../../../shared/logger.ts';
import { messageOf } from '../../../../shared/messageOf.ts';
import type { Dialogs, ShellWindow } from '../../../../shell/index.ts';
import type { Push } from '../../../core/hub/hub.ts';
import { afterAnswer } from '../../../storage/afterAnswer.ts';
import type { DatabaseManager } from '../../../storage/databaseManager.ts';
import type { ImportedNoteRow } from '../../../storage/notes/importedNotes.ts';
import type { NoteEffects } from '../../../storage/notes/noteEffects.ts';
import type { NoteVectors } from '../../../storage/search/noteVectors.ts';
import { reindexNotes } from '../../../storage/search/reindexNotes.ts';
import { createGranolaNoteKeyAllocator, parseGranolaCsv } from './granolaImport.ts';

/**
 * 200 MiB, or 209,715,200 bytes, for each file and not for the pick as a whole.
 */
const MAX_IMPORT_BYTES = 200 << 20;
const SAMPLE_TITLES = 5;

export interface GranolaImportNeeds {
  hub: { push: Push };
  shell: { dialogs: Pick<Dialogs, 'open'> };
  database: Pick<DatabaseManager, 'containers' | 'importedNotes' | 'notes' | 'noteLists'>;
  effects: Pick<NoteEffects, 'tellFiles'>;
  vectors: NoteVectors;
  logger: Logger;
}

/** Imports exactly the rows that the user saw a preview of. No window ever names a path. */
export class GranolaImportService {
  readonly #needs: GranolaImportNeeds;
  /**
   * Rows of the last successful preview, including those that the database already has. Null until
   * then and again once run has taken them.
   */
  #pending: ImportedNoteRow[] | null = null;

  constructor(needs: GranolaImportNeeds) {
    this.#needs = needs;
  }

  async pickAndPreview(window: ShellWindow): Promise<Partial<GranolaPreview> & { canceled: boolean }> {
    const { shell, logger } = this.#needs;
    try {
      const paths = await shell.dialogs.open(
        { multiple: true, filters: [{ name: 'CSV', extensions: ['csv'] }] },
        window,
      );
      // A large export comes as numbered files.
      return paths?.length
        ? { canceled: false, ...(await this.#preview(paths.toSorted())) }
        : { canceled: true };
    } catch (failure) {
      logger.error('Granola import preview failed', messageOf(failure));
      return { canceled: false, success: false, error: 'READ_FAILED' };
    }
  }

  /**
   * Works once per preview. Rows that are already stored are not filtered out here but left to
   * importNotes, which counts them as skipped.
   */
  run() {
    const { database, logger } = this.#needs;
    const rows = this.#pending;
    // Cleared before the import starts, so neither a second call nor a retry after a failure can
    // use the same rows; the files have to be picked again.
    this.#pending = null;
    if (!rows) return { success: false, error: 'NO_PENDING_IMPORT' };
    try {
      const { noteIds, folderId, ...outcome } = database.importedNotes.importNotes(rows);
      if (noteIds.length > 0) this.#writeCopies(noteIds);
      return { ...outcome, folder: folderId === null ? null : database.containers.getLiveFolder(folderId) };
    } catch (failure) {
      logger.error('Granola import failed', messageOf(failure));
      return { success: false, error: 'IMPORT_FAILED' };
    }
  }

  async #preview(paths: readonly string[]): Promise<GranolaPreview> {
    // One allocator for all files: equal rows without an id in two files then get different keys
    // and both survive. With one allocator per file they would share a key, and the second would
    // be lost.
    const allocateKey = createGranolaNoteKeyAllocator();
    const notes = new Map<string, ImportedNoteRow>();
    let rowIssueCount = 0;
    const leftOut: string[] = [];
    for (const path of paths) {
      // Checked before reading, so that an oversized file never gets into memory.
      if ((await stat(path)).size > MAX_IMPORT_BYTES) return { success: false, error: 'FILE_TOO_LARGE' };
      const file = await parseGranolaCsv(decodeText(await readFile(path)), allocateKey);
      // One unusable file ends the whole preview, before any of the rows are made pending.
      if ('error' in file) return { success: false, error: file.error };
      const skipped = file.warnings.filter(({ code }) => code === 'ROW_WITHOUT_TEXT_SKIPPED');
      leftOut.push(...skipped.flatMap(({ detail }) => detail ?? []));
      // Counts warnings, not rows: a row with a wrong cell count and no title adds 2. Warnings
      // about the file as a whole have no row and are left out, as are the skipped rows already
      // named in leftOut.
      rowIssueCount += file.warnings.filter((warning) => warning.row && !skipped.includes(warning)).length;
      // The first row with an id wins, and the paths are sorted, so a repeat in a later file is
      // dropped.
      for (const note of file.notes) if (!notes.has(note.clientNoteId)) notes.set(note.clientNoteId, note);
    }
    const existing = new Set(this.#needs.database.importedNotes.getExistingClientNoteIds([...notes.keys()]));
    this.#pending = [...notes.values()];
    // The sample titles come from the new rows only, while total covers the known ones as well.
    const fresh = this.#pending.filter(({ clientNoteId }) => !existing.has(clientNoteId));
    return {
      success: true,
      fileName: paths.map((path) => basename(path)).join(', '),
      total: notes.size,
      newCount: fresh.length,
      duplicateCount: existing.size,
      sampleTitles: fresh.slice(0, SAMPLE_TITLES).map(({ title }) => title),
      rowIssueCount,
      leftOut,
    };
  }

  /** Once for the whole import, and no window is told of each note. */
  #writeCopies(noteIds: number[]): void {
    const { hub, effects, logger } = this.#needs;
    const tell = ({ done, total }: { done: number; total: number }) =>
      hub.push.broadcastToWindows('onSemanticReindexProgress', { done, total });
    effects.tellFiles('write', { notes: noteIds.length });
    afterAnswer(() => {
      hub.push.broadcastToWindows('onManyNotesAdded');
      // Not awaited, as run has its result by now. The catch keeps a failed reindex from becoming
      // an unhandled rejection.
      reindexNotes({ ...this.#needs, noteIds, tell }).catch((failure) =>
        logger.warn('Granola import side effects failed', { error: messageOf(failure) }, 'granola-import'),
      );
    });
  }
}
