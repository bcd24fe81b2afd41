import { join } from 'node:path';
import { SerialQueue } from '../../../shared/async/serialQueue.ts';
import type { NoteItem } from '../../../shared/bridge/noteRecords.ts';
import type { Logger } from '../../../shared/logger.ts';
import { formatMd } from '../../../shared/transcripts/transcriptFormatter.ts';
import type { Translate } from '../../../shared/translate.ts';
import type { DatabaseManager } from '../databaseManager.ts';
import type { NoteFiles } from '../notes/noteFiles.ts';
import { shownNameOf } from '../notes/shownName.ts';
import { MirrorFolder } from './mirrorFolder.ts';
import { noteDocument, slugOf } from './noteDocument.ts';
import type { NoteFilesOnDisk } from './noteFilesOnDisk.ts';
import type { FiledNote } from './ownFiles.ts';

export interface MarkdownMirrorNeeds {
  database: Pick<DatabaseManager, 'notes' | 'containers' | 'mirrorChanges'>;
  userData: string;
  /** The zero of a note's seconds, in epoch milliseconds. */
  originOf?(note: NoteItem): number | null;
  translate: Translate;
  logger: Logger;
}

const filedAs = ({ id, created_at }: NoteItem, earlier: readonly string[] = []): FiledNote => ({
  id,
  created: created_at ? [...earlier, created_at] : [],
});

/** A rebuild that is ended goes on after the last full batch. */
const BATCH = 200;

/**
 * Keeps every live note as a Markdown file, for other programs to read. The database is the only source: the files
 * follow it and are never read back.
 */
export class MarkdownMirror implements NoteFiles {
  readonly defaultPath: string;
  readonly #needs: MarkdownMirrorNeeds;
  readonly #queue = new SerialQueue();
  #enabled = false;
  #path: string;
  #folder: MirrorFolder | null = null;
  /** As of a stick or a network drive that isn't there. */
  #isMissing = false;
  /** Since the last rebuild began. */
  #hasWritten = false;
  /** Work of an earlier run ends at its next step. */
  #run = 0;
  /** What failed up to here is tried again in the next run. */
  #tried = 0;

  constructor(needs: MarkdownMirrorNeeds) {
    this.#needs = needs;
    this.defaultPath = join(needs.userData, 'notes');
    this.#path = this.defaultPath;
  }

  get enabled(): boolean {
    return this.#enabled;
  }

  /** From now on every change is noted, and written as soon as a folder is open. */
  enable(): void {
    this.#enabled = true;
    this.#needs.database.mirrorChanges.watch();
  }

  /** The files stay, and can still be shown. */
  disable(): void {
    this.#enabled = false;
    this.#run++;
    this.#needs.database.mirrorChanges.unwatch();
  }

  /** Writes what changed since the last files were written there: nothing at most starts. */
  async open(path = this.#path): Promise<void> {
    const run = ++this.#run;
    this.#path = path;
    this.#folder = null;
    this.#isMissing = true;
    const { database, translate } = this.#needs;
    const folder = await MirrorFolder.open(path, { prints: database.mirrorChanges.prints, translate });
    if (run !== this.#run) return;
    this.#folder = folder;
    this.#isMissing = false;
    this.#needs.logger.debug('Markdown mirror initialized', { path }, 'note-files');
    this.#tried = 0;
    await this.#catchUp();
  }

  /** Answers the folder that is still not there. */
  async findMissing(): Promise<string | null> {
    if (this.#enabled && this.#isMissing) await this.open().catch(() => undefined);
    return this.#enabled && this.#isMissing ? this.#path : null;
  }

  /**
   * Writes every live note, to the present folder unless another one is given. Answers false for a folder that is there,
   * but takes none of them.
   */
  async rebuild(path = this.#path): Promise<boolean> {
    const count = this.#needs.database.mirrorChanges.addAllNotes();
    const run = this.#run + 1;
    this.#hasWritten = false;
    await this.open(path);
    if (count > 0 && !this.#hasWritten && run === this.#run) return false;
    this.#needs.logger.info('Markdown mirror rebuild complete', { count }, 'note-files');
    return true;
  }

  follow(noteId?: number): void {
    if (noteId !== undefined) this.#needs.database.mirrorChanges.addNote(noteId);
    const followed = this.#isMissing ? this.open() : this.#catchUp();
    followed.catch((error) => this.#warn('Failed to follow the notes', {}, error));
  }

  /** What is left is written after the next start. */
  stop(): void {
    this.#run++;
    this.#folder = null;
    this.#isMissing = false;
  }

  async findNote(noteId: number): Promise<string | null> {
    const note = this.#needs.database.notes.getNote(noteId);
    return (note && (await this.#folder?.findNote(filedAs(note)))) ?? null;
  }

  async findDirectory(folderName: string): Promise<string | null> {
    return (await this.#folder?.findDirectory(folderName)) ?? null;
  }

  #catchUp(): Promise<void> {
    const run = this.#run;
    return this.#queue.run(async () => {
      const folder = this.#folder;
      if (folder && run === this.#run) await this.#followChanges(folder, () => run === this.#run);
    });
  }

  async #followChanges(folder: MirrorFolder, isCurrent: () => boolean): Promise<void> {
    const { mirrorChanges } = this.#needs.database;
    const { last, notes, folderNames } = mirrorChanges.after(this.#tried);
    if (last === this.#tried) return;
    const files = await folder.filesOf(notes);
    for (let start = 0; start < notes.length; start += BATCH) {
      const followed: number[] = [];
      for (const filed of notes.slice(start, start + BATCH)) {
        if (!isCurrent()) return;
        if (await this.#followNote(filed, files)) followed.push(filed.id);
      }
      if (!isCurrent()) return;
      mirrorChanges.settleNotes(last, followed);
    }
    for (const name of folderNames) await this.#followFolder(folder, name);
    if (!isCurrent()) return;
    mirrorChanges.settleFolders(last);
    this.#tried = last;
  }

  async #followFolder(folder: MirrorFolder, name: string): Promise<void> {
    try {
      // Folders of one name in different spaces share a directory.
      const isInUse = this.#needs.database.containers.isFolderNameInUse(name);
      await (isInUse ? folder.makeDirectory(name) : folder.removeEmptyDirectory(name));
    } catch (error) {
      this.#warn('Failed to ensure folder', { name }, error);
    }
  }

  async #followNote({ id, created }: FiledNote, files: NoteFilesOnDisk): Promise<boolean> {
    const { notes, containers } = this.#needs.database;
    const note = notes.getNote(id);
    const filed = note ? filedAs(note, created) : { id, created };
    const isLive = note !== null && note.deleted_at === null;
    const folderName = containers.getFolderName(note?.folder_id ?? null);
    try {
      if (isLive) {
        const texts = { note: noteDocument(note, folderName), transcript: this.#transcriptOf(note) };
        await files.write(filed, { ...texts, folderName, slug: slugOf(shownNameOf(note)) });
        this.#hasWritten = true;
      } else {
        await files.delete(filed);
      }
      return true;
    } catch (error) {
      this.#warn(`Failed to ${isLive ? 'write' : 'delete'} note file`, { noteId: id }, error);
      return false;
    }
  }

  #transcriptOf(note: NoteItem): string | null {
    try {
      const segments: unknown = JSON.parse(note.transcript || '[]');
      if (!Array.isArray(segments) || segments.length === 0) return null;
      const speakerNames = this.#needs.database.notes.getSpeakerNames(note.id);
      // A transcript file is told from the user's own files by this word, whatever the language has been since.
      const translate: Translate = (key, values) =>
        key === 'exportedFile.date' ? 'Date' : this.#needs.translate(key, values);
      return formatMd(note, segments, speakerNames, translate, this.#needs.originOf?.(note));
    } catch (error) {
      this.#warn('Failed to write transcript file', { noteId: note.id }, error);
      return null;
    }
  }

  #warn(message: string, about: object, error: unknown): void {
    this.#needs.logger.warn(message, { ...about, error: String(error) }, 'note-files');
  }
}
