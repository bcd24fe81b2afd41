// Puts a changed note where a fresh load of its list would put it. What does not change keeps its identity.
import type { NoteCursor, NoteItem, NoteListItem, NotesPage, NotesPageQuery } from '../bridge/noteRecords.ts';
import { noteKind } from './noteKind.ts';
import { compareNotesForList, hasTranscript, noteSortWhen } from './noteWhen.ts';

export type NoteListQuery = Omit<NotesPageQuery, 'limit' | 'cursor'>;

export type NoteChange =
  { type: 'added' | 'updated'; note: NoteItem | NoteListItem } | { type: 'deleted'; id: number };
/** After a `reset` every list loads its first page again. */
export type NoteListEvent = NoteChange | { type: 'reset' };

export const NOTE_PAGE_SIZE = 100;
const PREVIEW_CHARACTERS = 600;

export const isWholeNote = (note: NoteItem | NoteListItem): note is NoteItem =>
  'transcript' in note && 'content' in note;

const previewOf = ({ enhanced_content, content }: NoteItem): string =>
  [...(enhanced_content || content || '').slice(0, 2 * PREVIEW_CHARACTERS)]
    .slice(0, PREVIEW_CHARACTERS)
    .join('');

export const toNoteListItem = (note: NoteItem | NoteListItem): NoteListItem => ({
  id: note.id,
  title: note.title,
  note_type: note.note_type,
  folder_id: note.folder_id,
  space_id: note.space_id,
  created_at: note.created_at,
  updated_at: note.updated_at,
  deleted_at: note.deleted_at,
  calendar_event_id: note.calendar_event_id,
  auto_title: note.auto_title ?? null,
  source_file: note.source_file,
  audio_duration_seconds: note.audio_duration_seconds,
  has_transcript: hasTranscript(note) ? 1 : 0,
  preview: isWholeNote(note) ? previewOf(note) : note.preview || '',
  sort_when: noteSortWhen(note),
});

/** Such a row waits for the page that will bring it. */
export const isBeyondCursor = (note: NoteListItem, cursor: NoteCursor | null): boolean =>
  cursor !== null && compareNotesForList(note, { id: cursor.id, sort_when: cursor.when }) > 0;

export function withoutNote(list: NoteListItem[], id: number): NoteListItem[] {
  const rest = list.filter((row) => row.id !== id);
  return rest.length === list.length ? list : rest;
}

export function placeNoteInList(
  list: NoteListItem[],
  note: NoteListItem,
  belongs: boolean,
  cursor: NoteCursor | null,
): NoteListItem[] {
  const rest = withoutNote(list, note.id);
  if (!belongs || isBeyondCursor(note, cursor)) return rest;
  const next = rest.findIndex((row) => compareNotesForList(note, row) < 0);
  const place = next === -1 ? rest.length : next;
  return list[place] === note ? list : rest.toSpliced(place, 0, note);
}

export function appendNotePage<Row extends NoteListItem>(
  loaded: Row[],
  page: readonly Row[],
  deleted: ReadonlySet<number> = new Set(),
): Row[] {
  const known = new Set(loaded.map(({ id }) => id));
  const fresh = page.filter(({ id }) => !known.has(id) && !deleted.has(id));
  return fresh.length === 0 ? loaded : [...loaded, ...fresh].sort(compareNotesForList);
}

export function noteMatchesQuery(query: NoteListQuery, note: NoteListItem): boolean {
  const { noteType, kind, folderId = null, spaceId = null, rootOnly } = query;
  if (note.deleted_at) return false;
  if ((noteType && note.note_type !== noteType) || (kind && noteKind(note) !== kind)) return false;
  if (folderId !== null && note.folder_id !== folderId) return false;
  if (folderId === null && spaceId !== null && rootOnly && note.folder_id !== null) return false;
  return spaceId === null || note.space_id === spaceId;
}

/** Whether an updated note that was not loaded came or went, the event cannot tell: the total then stays. */
export function applyNoteListEvent(
  state: NotesPage,
  event: NoteChange,
  matches: (note: NoteListItem) => boolean,
): NotesPage {
  const next = (items: NoteListItem[], growth: number) =>
    items === state.items && growth === 0
      ? state
      : { ...state, items, total: Math.max(0, state.total + growth) };
  if (event.type === 'deleted') {
    const items = withoutNote(state.items, event.id);
    return next(items, items.length - state.items.length);
  }
  const note = toNoteListItem(event.note);
  const belongs = !note.deleted_at && matches(note);
  const wasLoaded = state.items.some(({ id }) => id === note.id);
  const comes = event.type === 'added' && belongs && !wasLoaded;
  const goes = wasLoaded && !belongs;
  return next(placeNoteInList(state.items, note, belongs, state.nextCursor), Number(comes) - Number(goes));
}
