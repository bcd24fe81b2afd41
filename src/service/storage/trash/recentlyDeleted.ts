import type { RestoreNoteResult } from '../../../shared/bridge/noteRecords.ts';
import type { Logger } from '../../../shared/logger.ts';
import type { Push } from '../../core/hub/hub.ts';
import { mapInTurns } from '../../core/inTurns.ts';
import { afterAnswer } from '../afterAnswer.ts';
import type { DatabaseManager } from '../databaseManager.ts';
import type { AudioStorageManager } from '../history/audioStorageManager.ts';
import type { NoteEffects } from '../notes/noteEffects.ts';
import { positiveIdOrNull } from '../values.ts';
import type { PurgedLeftovers } from './leftovers.ts';
import type { MeetingAudio } from './meetingAudio.ts';
import type { TrashClock } from './trashClock.ts';

/** The disk is waited for once each time. */
const RESTORED_AT_ONCE = 25;

export interface RecentlyDeletedNeeds {
  database: Pick<DatabaseManager, 'deletedNotes' | 'leftovers' | 'notes'>;
  effects: NoteEffects;
  meetingAudio: Pick<MeetingAudio, 'sweepPurged'>;
  dictationAudio: Pick<AudioStorageManager, 'deleteRecordings'>;
  noteRestored(noteId: number): void;
  clock: Pick<TrashClock, 'start' | 'goOn'>;
  push: Push;
  logger: Logger;
}

/**
 * What happens to notes in Recently deleted, with all that follows from it. Recordings go only after a purge has landed
 * in the database: what a crash leaves between the two is swept later.
 */
export class RecentlyDeleted {
  readonly #needs: RecentlyDeletedNeeds;

  constructor(needs: RecentlyDeletedNeeds) {
    this.#needs = needs;
  }

  deleteNoteInternal(id: number): { success: boolean; id: number } {
    return { success: this.deleteNotes([id]).length > 0, id };
  }

  /** Answers which of them were not deleted yet. */
  deleteNotes(ids: readonly number[]): number[] {
    const { database, effects, push } = this.#needs;
    const deleted = database.deletedNotes.deleteNotes(ids);
    if (deleted.length === 0) return deleted;
    afterAnswer(() => {
      for (const id of deleted) push.broadcastToWindows('onNoteDeleted', { id });
      push.broadcastToWindows('onDeletedNotesChanged');
    });
    effects.dropCopies(deleted);
    return deleted;
  }

  restoreNoteInternal(id: number): RestoreNoteResult {
    const { database, effects, push, noteRestored } = this.#needs;
    if (positiveIdOrNull(id) === null) return { success: false, error: 'Note not found' };
    const answer = database.deletedNotes.restoreNote(id);
    if (answer.folder) afterAnswer(() => push.broadcastToWindows('onFoldersChanged'));
    if (answer.note) {
      effects.noteAdded(answer.note);
      afterAnswer(() => push.broadcastToWindows('onDeletedNotesChanged'));
      afterAnswer(() => noteRestored(id));
    }
    return answer;
  }

  /** However many they are, the windows hear of them once, and a dictation has its turn in between. */
  async restoreNotes(ids: readonly number[]): Promise<{ success: boolean; restored: number[] }> {
    const { database, effects, push, noteRestored } = this.#needs;
    const portions = Array.from({ length: Math.ceil(ids.length / RESTORED_AT_ONCE) }, (_, at) =>
      ids.slice(at * RESTORED_AT_ONCE, (at + 1) * RESTORED_AT_ONCE),
    );
    const answers = (
      await mapInTurns(portions, (portion) => database.deletedNotes.restoreNotes(portion))
    ).flat();
    const notes = answers.flatMap(({ note }) => note ?? []);
    // The second click of a double click finds them back
    const isBack = (id: number) => database.notes.getNote(id)?.deleted_at === null;
    if (notes.length === 0) return { success: ids.some(isBack), restored: [] };
    afterAnswer(() => {
      if (answers.some(({ folder }) => folder)) push.broadcastToWindows('onFoldersChanged');
      push.broadcastToWindows('onManyNotesAdded');
      push.broadcastToWindows('onDeletedNotesChanged');
      void mapInTurns(notes, ({ id }) => noteRestored(id));
    });
    for (const note of notes) effects.writeCopies(note);
    return { success: true, restored: notes.map(({ id }) => id) };
  }

  /** Null: all that lie there. */
  purgeDeletedNotesInternal(ids: readonly number[] | null): { success: true; purged: number[] } {
    const { database, push } = this.#needs;
    const purged = database.deletedNotes.purgeDeletedNotes(ids);
    this.#release(purged);
    afterAnswer(() => push.broadcastToWindows('onDeletedNotesChanged'));
    return { success: true, purged };
  }

  purgeExpiredDeletedNotes(): number[] {
    const { database, clock, push, logger } = this.#needs;
    try {
      const purged = database.deletedNotes.purgeExpiredDeletedNotes(clock.goOn());
      if (purged.length === 0) return purged;
      this.#release(purged);
      logger.info('Purged expired deleted notes', { notes: purged.length }, 'notes');
      push.broadcastToWindows('onDeletedNotesChanged');
      return purged;
    } catch (error) {
      logger.warn('Deleted note purge failed', { error: String(error) }, 'notes');
      return [];
    }
  }

  /** For the start of the application, before any window reads a list. */
  purgeTombstones(): PurgedLeftovers {
    const { database, clock, dictationAudio, logger } = this.#needs;
    try {
      const purged = database.leftovers.purgeTombstones(clock.start());
      const { noteIds, transcriptionIds } = purged;
      this.#release(noteIds);
      // Only versions that named recordings by these numbers have left any
      if (transcriptionIds.length > 0) dictationAudio.deleteRecordings(transcriptionIds.map(String));
      if (noteIds.length + transcriptionIds.length > 0) {
        const figures = { notes: noteIds.length, transcriptions: transcriptionIds.length };
        logger.info('Purged soft-deleted rows', figures, 'database');
      }
      return purged;
    } catch (error) {
      logger.warn('Tombstone purge failed', { error: String(error) }, 'database');
      return { noteIds: [], transcriptionIds: [] };
    }
  }

  /** Recordings can outlive their note when the application ends between a purge and their deletion. */
  async sweepMeetingAudio(): Promise<void> {
    const { meetingAudio, logger } = this.#needs;
    await meetingAudio
      .sweepPurged()
      .catch((error) => logger.warn('Meeting audio delete failed', { error: String(error) }, 'notes'));
  }

  #release(noteIds: readonly number[]): void {
    this.#needs.effects.dropCopies(noteIds);
    if (noteIds.length > 0) afterAnswer(() => void this.sweepMeetingAudio());
  }
}
