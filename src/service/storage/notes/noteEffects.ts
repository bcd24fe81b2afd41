import type { NoteItem } from '../../../shared/bridge/noteRecords.ts';
import type { Logger } from '../../../shared/logger.ts';
import type { Push } from '../../core/hub/hub.ts';
import { afterAnswer } from '../afterAnswer.ts';
import type { NoteNeighbours } from './noteNeighbours.ts';
import type { Notes } from './notes.ts';

interface NoteEffectsNeeds {
  notes: Notes;
  neighbours: NoteNeighbours;
  push: Push;
  logger: Logger;
}

/**
 * What follows the write of a note, always after its answer: windows hear of it, then the files get their copies, and
 * the vector index hers once the note has rested. Neither a slow index nor a locked file holds up an edit.
 */
export class NoteEffects {
  readonly #needs: NoteEffectsNeeds;

  constructor(needs: NoteEffectsNeeds) {
    this.#needs = needs;
    const { notes, push } = needs;
    notes.kept.onKept = () => afterAnswer(() => push.broadcastToWindows('onDeletedNotesChanged'));
  }

  noteAdded(note: NoteItem): void {
    afterAnswer(() => this.#needs.push.broadcastToWindows('onNoteAdded', note));
    this.writeCopies(note);
  }

  noteUpdated(note: NoteItem): void {
    this.tellUpdated(note);
    this.writeCopies(note);
  }

  /** For changes that no copy holds. */
  tellUpdated(note: NoteItem): void {
    afterAnswer(() => this.#needs.push.broadcastToWindows('onNoteUpdated', note));
  }

  /** For a writer without a window, where its user could take the change back. */
  tellChangedByProgram({ title }: NoteItem, change: { keptId: number } | { deletedId: number }): void {
    afterAnswer(() => this.#needs.push.broadcastToWindows('onNoteChangedByProgram', { title, ...change }));
  }

  /** Leaves a note alone that lies in Recently deleted by then. */
  writeCopies(note: NoteItem): void {
    if (note.deleted_at !== null) return;
    this.#needs.neighbours.indexes.expectChanges();
    this.tellFiles('write', { noteId: note.id });
  }

  /** For notes that went to Recently deleted, or for good. */
  dropCopies(noteIds: readonly number[]): void {
    if (noteIds.length === 0) return;
    this.#needs.neighbours.indexes.expectChanges();
    this.tellFiles('delete', { noteIds });
  }

  /** The file of its transcript counts from the beginning of the sound. */
  soundKept(noteId: number): void {
    const { files } = this.#needs.neighbours;
    if (files.enabled) afterAnswer(() => files.follow(noteId));
  }

  /** Also for folders that changed. */
  tellFiles(action: 'write' | 'delete', about: object): void {
    const { neighbours, logger } = this.#needs;
    if (neighbours.files.enabled) afterAnswer(() => neighbours.files.follow());
    else logger.debug(`Mirror ${action} skipped: note files disabled`, about, 'note-files');
  }
}
