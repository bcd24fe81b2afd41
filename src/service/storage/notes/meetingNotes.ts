import type { NoteItem } from '../../../shared/bridge/noteRecords.ts';
import type { ConsentMode } from '../../../shared/bridge/notes.ts';
import type { Store } from '../store.ts';
import { isPlainObject, parseJsonObject } from '../values.ts';
import type { NoteAnswer, Notes } from './notes.ts';

const TRANSCRIPT_META_MAX_BYTES = 256 * 1024;
export const fitsTranscriptMeta = (text: string): boolean =>
  Buffer.byteLength(text) <= TRANSCRIPT_META_MAX_BYTES;
export const META_TOO_LARGE = 'Transcript metadata is too large';

const UNSAFE_KEYS: ReadonlySet<string> = new Set(['__proto__', 'constructor', 'prototype']);

/** Null removes a key; every other value replaces it whole. */
function merge(record: Record<string, unknown>, patch: Record<string, unknown>): Record<string, unknown> {
  const merged = { ...record };
  for (const [key, value] of Object.entries(patch)) {
    if (value === undefined || UNSAFE_KEYS.has(key)) continue;
    if (value === null) delete merged[key];
    else merged[key] = value;
  }
  return merged;
}

/** What a meeting adds to its note. None of it is an edit, so the note keeps its place in the lists. */
export class MeetingNotes {
  readonly #store: Store;
  readonly #notes: Notes;

  constructor(store: Store, notes: Notes) {
    this.#store = store;
    this.#notes = notes;
  }

  /**
   * Keeps when the user first told the meeting that it is recorded, and the strictest policy that they did it under:
   * only "required" satisfies a team that asks for it.
   */
  markNoteConsentAcknowledged(
    id: number,
    { policy }: { policy?: unknown } = {},
  ): NoteAnswer & { changed?: boolean } {
    const note = this.#notes.getNote(id);
    if (!note) return { success: false, error: 'Note not found' };
    if (note.deleted_at !== null) return { success: false, error: 'Note is deleted' };
    const known: ConsentMode = policy === 'remind' || policy === 'required' ? policy : 'off';
    const isStricter = known === 'required' && note.consent_acknowledged_policy !== 'required';
    if (note.consent_acknowledged_at && !isStricter) return { success: true, changed: false, note };
    const mark = this.#store.sql<NoteItem>(`
      UPDATE notes SET consent_acknowledged_at = COALESCE(consent_acknowledged_at, CURRENT_TIMESTAMP),
        consent_acknowledged_policy = ? WHERE id = ? RETURNING *`);
    return { success: true, changed: true, note: mark.get(known, id) };
  }

  /** The windows own what stands there; here it is only merged, and kept from growing without end. */
  updateNoteTranscriptMeta(id: number, patch: unknown): NoteAnswer {
    if (!isPlainObject(patch)) return { success: false, error: 'Patch must be an object' };
    return this.#store.operation('Error updating transcript meta', () => {
      const stored = this.#store
        .sql<string | null>('SELECT transcript_meta FROM notes WHERE id = ?')
        .pluck()
        .get(id);
      if (stored === undefined) return { success: false, error: 'Note not found' };
      const merged = merge(parseJsonObject(stored), patch);
      const text = Object.keys(merged).length > 0 ? JSON.stringify(merged) : null;
      if (text !== null && !fitsTranscriptMeta(text)) return { success: false, error: META_TOO_LARGE };
      const write = this.#store.sql<NoteItem>(
        'UPDATE notes SET transcript_meta = ? WHERE id = ? RETURNING *',
      );
      return { success: true, note: write.get(text, id) };
    });
  }
}
