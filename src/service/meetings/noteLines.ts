/*
 * Applies edits to the transcript lines of a note and holds on to those that storage refuses. An
 * edit enters through `change`, runs after any waiting ones on the text just read from the note,
 * and the result is saved, shown to the windows and, if wanted, copied to the note's file. When
 * saving fails, the edits stay in a map by note id, which `read` lays over the stored text, and
 * one shared timer tries them again.
 */
import { attempt } from '../../shared/attempt.ts';
import type { NoteItem } from '../../shared/bridge/noteRecords.ts';
import type { Logger } from '../../shared/logger.ts';
import type { TranscriptSegment } from '../../shared/meetings/transcript/segmentFields.ts';
import {
  normalizeTranscriptSegment,
  parseTranscriptSegments,
  serializeTranscriptSegments,
} from '../../shared/meetings/transcript/transcriptSegments.ts';
import { messageOf } from '../../shared/messageOf.ts';
import type { Push } from '../core/hub/hub.ts';
import type { NoteEffects } from '../storage/notes/noteEffects.ts';
import type { Notes } from '../storage/notes/notes.ts';

export interface NoteLinesNeeds {
  notes: Pick<Notes, 'getNote' | 'updateNote'>;
  effects: Pick<NoteEffects, 'writeCopies'>;
  push: Push;
  logger: Logger;
}

/**
 * Has to give the same result whenever it is run: a waiting edit is run again by each `read` and
 * each new attempt, on text that may have changed in between.
 */
export type LinesEdit = (lines: TranscriptSegment[]) => TranscriptSegment[];

const RETRY_MS = 5000;

/** Plain text becomes one line, or the first that is added would erase it. */
function linesOf(stored: string | null, logger: Logger): TranscriptSegment[] {
  const text = stored?.trim() ?? '';
  const lines = parseTranscriptSegments(text, logger);
  // A stored '[]' parses to length 0 and stays without lines. 'Hello' is no JSON, so `attempt`
  // gives false and the text goes on to become one line.
  if (lines.length > 0 || !text || attempt(() => JSON.parse(text).length === 0, false)) return lines;
  return [normalizeTranscriptSegment<TranscriptSegment>({ id: '', text, source: 'system' })];
}

/**
 * The only hand that writes a recording's lines. Each change is made to the note as it stands: what its user, another
 * device or a teammate has changed meanwhile stays.
 */
export class NoteLines {
  readonly #needs: NoteLinesNeeds;
  /** What a full disk has refused. */
  readonly #waiting = new Map<number, LinesEdit[]>();
  #retry: NodeJS.Timeout | undefined;

  constructor(needs: NoteLinesNeeds) {
    this.#needs = needs;
  }

  read(noteId: number | null): TranscriptSegment[] {
    if (noteId === null) return [];
    const note = attempt(() => this.#needs.notes.getNote(noteId), null);
    return this.#changed(note, this.#waiting.get(noteId) ?? []);
  }

  /** Never fails: what could not be written is written later. The note's file may be left to a later change. */
  change(noteId: number | null, edit: LinesEdit, { writesFile = true } = {}): void {
    if (noteId !== null) this.#write(noteId, [...(this.#waiting.get(noteId) ?? []), edit], writesFile);
  }

  /** What was heard where nothing says when. */
  writeText(noteId: number | null, text: string): void {
    // `read` counts waiting edits as well, so lines that have not reached the disk yet also keep
    // this text out.
    if (noteId === null || this.read(noteId).length > 0 || !text) return;
    const { notes } = this.#needs;
    this.#tell(
      attempt(() => notes.updateNote(noteId, { transcript: text }, { origin: 'recording' }).note, undefined),
    );
  }

  /** With all that was changed without it. */
  writeFile(noteId: number | null): void {
    const note = noteId === null ? null : attempt(() => this.#needs.notes.getNote(noteId), null);
    if (note) this.#needs.effects.writeCopies(note);
  }

  isWaiting(noteId: number | null): boolean {
    return noteId !== null && this.#waiting.has(noteId);
  }

  stop(): void {
    clearTimeout(this.#retry);
  }

  #changed(note: NoteItem | null, edits: readonly LinesEdit[]): TranscriptSegment[] {
    return edits.reduce((lines, edit) => edit(lines), linesOf(note?.transcript ?? null, this.#needs.logger));
  }

  #write(noteId: number, edits: LinesEdit[], writesFile = true): void {
    const { notes, push, logger } = this.#needs;
    let shown: NoteItem | null = null;
    try {
      const note = notes.getNote(noteId);
      const transcript = serializeTranscriptSegments(this.#changed(note, edits));
      // For a note that is gone nothing is written, and its edits are dropped below. A missing
      // transcript is compared as '[]', so that an edit which leaves it empty causes no save.
      const isNew = note !== null && transcript !== (note.transcript || '[]');
      shown = isNew ? { ...note, transcript } : null;
      const { note: written } = isNew
        ? notes.updateNote(noteId, { transcript }, { origin: 'recording' })
        : {};
      this.#waiting.delete(noteId);
      this.#tell(written, writesFile);
    } catch (failure) {
      // Asked before the edits are put back, so a row of failures for one note is logged once.
      if (!this.isWaiting(noteId))
        logger.error('A transcript could not be saved', { noteId, error: messageOf(failure) }, 'meeting');
      // `change` has put the earlier waiting edits in front of the new one, so replacing the list
      // loses none and keeps their order.
      this.#waiting.set(noteId, edits);
      if (shown) push.broadcastToWindows('onNoteUpdated', shown);
      clearTimeout(this.#retry);
      // A further failure, of whichever note, starts the wait anew. `unref` lets the process end
      // while the timer is pending.
      this.#retry = setTimeout(() => this.#writeWaiting(), RETRY_MS).unref();
    }
  }

  #tell(written: NoteItem | undefined, writesFile = true): void {
    if (!written) return;
    this.#needs.push.broadcastToWindows('onNoteUpdated', written);
    if (writesFile) this.#needs.effects.writeCopies(written);
  }

  #writeWaiting(): void {
    // Goes over a copy, as `#write` removes and sets entries of the map.
    for (const [noteId, edits] of [...this.#waiting]) this.#write(noteId, edits);
  }
}
