import type { NotesPageQuery, NoteType } from '../../../shared/bridge/noteRecords.ts';
import { PREVIEW_LENGTH } from '../../../shared/notes/noteName.ts';
import { HAS_TRANSCRIPT_SQL, NOTE_WHEN_SQL } from '../schema/noteOrder.ts';

export { NOTE_WHEN_SQL };

const NOTE_TYPES: readonly NoteType[] = ['personal', 'meeting', 'upload'];
export const isNoteType = (value: unknown): value is NoteType => NOTE_TYPES.includes(value as NoteType);

export const NOTE_PREVIEW_SQL = `substr(COALESCE(NULLIF(enhanced_content, ''), content), 1, ${PREVIEW_LENGTH})`;

/** What lists show of a note. Its texts can run to hundreds of kilobytes; a window asks for them when it opens the note. */
export const NOTE_LIST_COLUMNS = `
  id, title, note_type, folder_id, space_id, created_at, updated_at, deleted_at, calendar_event_id, auto_title,
  source_file, audio_duration_seconds, ${HAS_TRANSCRIPT_SQL} AS has_transcript,
  ${NOTE_PREVIEW_SQL} AS preview,
  ${NOTE_WHEN_SQL} AS sort_when`;

/**
 * Live notes, read in list order from an index that also knows where they lie. SQLite would choose the index of the
 * folder instead, and sort all its notes for one page.
 */
export const LISTED_NOTES = 'notes INDEXED BY idx_notes_list';
export const LIST_ORDER = `${NOTE_WHEN_SQL} DESC, id DESC`;

export interface NoteFilter extends Pick<NotesPageQuery, 'folderId' | 'spaceId' | 'rootOnly' | 'kind'> {
  noteType?: string | null;
}

/** SQL for the notes that pass; its parameters bear the names of the filter's fields. */
export function noteListFilter({ folderId, spaceId, rootOnly, kind, noteType }: NoteFilter): string {
  const conditions = [
    'deleted_at IS NULL',
    (noteType ?? null) !== null && 'note_type = @noteType',
    kind === 'meeting' && "note_type = 'meeting'",
    kind === 'note' && "note_type <> 'meeting'",
    (spaceId ?? null) !== null && 'space_id = @spaceId',
    (folderId ?? null) !== null && 'folder_id = @folderId',
    (folderId ?? null) === null && (spaceId ?? null) !== null && rootOnly === true && 'folder_id IS NULL',
  ];
  return conditions.filter(Boolean).join(' AND ');
}
