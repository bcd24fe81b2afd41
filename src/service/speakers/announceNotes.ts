import type { Push } from '../core/hub/hub.ts';
import type { Notes } from '../storage/notes/notes.ts';

const NOTE_BATCH = 20;

/** Tells windows of changed notes, a few on each turn: a name can reach hundreds of meetings at once. */
export function announceNotes(
  notes: Pick<Notes, 'getNote'>,
  push: Push,
  noteIds: Iterable<number>,
  onFailure: (error: unknown) => void,
): void {
  const waiting = [...new Set(noteIds)];
  const announceSome = () => {
    try {
      for (const id of waiting.splice(0, NOTE_BATCH)) {
        const note = notes.getNote(id);
        if (note) push.broadcastToWindows('onNoteUpdated', note);
      }
      if (waiting.length > 0) setImmediate(announceSome);
    } catch (error) {
      onFailure(error);
    }
  };
  if (waiting.length > 0) setImmediate(announceSome);
}
