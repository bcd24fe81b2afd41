import { SerialQueue } from '../../../shared/async/serialQueue.ts';
import type { NoteItem } from '../../../shared/bridge/noteRecords.ts';
import type { Logger } from '../../../shared/logger.ts';
import type { Push } from '../../main/hub.ts';
import { afterAnswer } from '../afterAnswer.ts';
import type { Containers } from './containers.ts';
import type { NoteFiles } from './noteFiles.ts';
import type { NoteNeighbours } from './noteNeighbours.ts';
import type { Notes } from './notes.ts';
import { noteEmbedText } from './vectorIndex.ts';

export interface NoteEffectsNeeds {
  notes: Notes;
  containers: Containers;
  neighbours: NoteNeighbours;
  push: Push;
  logger: Logger;
}

/**
 * What follows the write of a note, always after its answer: windows hear of it, then the vector index and the files
 * get their copies. Neither a slow index nor a locked file holds up an edit.
 */
export class NoteEffects {
  readonly #needs: NoteEffectsNeeds;
  /** Keeps the index from ending with the older of two texts, or with a note that was deleted meanwhile. */
  readonly #indexing = new SerialQueue();

  constructor(needs: NoteEffectsNeeds) {
    this.#needs = needs;
  }

  noteAdded(note: NoteItem): void {
    afterAnswer(() => this.#needs.push.toAll('onNoteAdded', note));
    this.writeCopies(note);
  }

  noteUpdated(note: NoteItem): void {
    this.tellUpdated(note);
    this.writeCopies(note);
  }

  /** For changes that no copy holds. */
  tellUpdated(note: NoteItem): void {
    afterAnswer(() => this.#needs.push.toAll('onNoteUpdated', note));
  }

  /** Leaves a note alone that lies in Recently deleted by then. */
  writeCopies(note: NoteItem): void {
    if (note.deleted_at !== null) return;
    afterAnswer(() => this.#index(() => this.#upsert(note)));
    this.withFiles('write', { noteId: note.id }, (files) => this.#write(note, files));
  }

  /** For notes that went to Recently deleted, or for good. */
  dropCopies(noteIds: readonly number[]): void {
    if (noteIds.length === 0) return;
    const { vectorIndex } = this.#needs.neighbours;
    afterAnswer(() => {
      for (const id of noteIds) this.#index(() => vectorIndex.deleteNote(id));
    });
    this.withFiles('delete', { noteIds }, (files) => files.deleteNotes(noteIds));
  }

  /** The database may be erased before the task's turn comes, and an error there would end the service. */
  withFiles(action: string, about: object, task: (files: NoteFiles) => void): void {
    const { neighbours, logger } = this.#needs;
    if (!neighbours.files.enabled) {
      logger.debug(`Mirror ${action} skipped: note files disabled`, about, 'note-files');
      return;
    }
    afterAnswer(() => {
      try {
        task(neighbours.files);
      } catch (error) {
        logger.warn(`Mirror ${action} failed`, { ...about, error: String(error) }, 'note-files');
      }
    });
  }

  #index(task: () => Promise<void> | undefined): void {
    const { neighbours, logger } = this.#needs;
    this.#indexing
      .run(() => (neighbours.vectorIndex.isReady() ? task() : undefined))
      .catch((error) => logger.debug('Vector index failed', { error: String(error) }, 'notes'));
  }

  #upsert(note: NoteItem): Promise<void> | undefined {
    if (!this.#isLive(note)) return undefined;
    const { space_id, folder_id } = note;
    return this.#needs.neighbours.vectorIndex.upsertNote(note.id, noteEmbedText(note), {
      space_id,
      folder_id,
    });
  }

  #write(note: NoteItem, files: NoteFiles): void {
    if (!this.#isLive(note)) return;
    const { notes, containers } = this.#needs;
    const folderName = containers.getFolderName(note.folder_id);
    files.writeNote(note, folderName);
    if (note.transcript) files.writeTranscript(note, folderName, notes.getSpeakerNames(note.id));
  }

  /** A note that cannot be read counts as live, so that a passing failure loses no copy. */
  #isLive(note: NoteItem): boolean {
    try {
      return this.#needs.notes.isLive(note.id);
    } catch {
      return true;
    }
  }
}
