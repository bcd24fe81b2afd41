import type { NoteItem } from '../../shared/bridge/noteRecords.ts';
import { type Fields, numberOrNull, recordsOf, textOf, textOrNull } from '../../shared/looseJson.ts';
import { summarySourceHash } from '../../shared/notes/noteContentHash.ts';
import { isNoteType } from '../storage/notes/noteList.ts';
import { PERSONAL } from './syncPayload.ts';

/** Different hands write one note, so what belongs together is decided for itself where two devices have changed it. */
export type NotePart = 'title' | 'text' | 'summary' | 'transcript' | 'meeting' | 'folder';

interface NoteField {
  /** Its name in a record. */
  field: string;
  /** Null: whoever wins a conflict decides. */
  part: NotePart | null;
  /** What the column takes of a value, which another device, and perhaps another version, has written. */
  read(value: unknown): string | number | null;
}

const text = (field: string, part: NotePart | null) => ({ field, part, read: textOrNull });
const number = (field: string, part: NotePart | null) => ({ field, part, read: numberOrNull });

/** Columns that stay on their device, or travel in another way. */
type OwnColumn =
  | 'id'
  | 'folder_id'
  | 'space_id'
  | 'client_note_id'
  | 'created_at'
  | 'consent_acknowledged_at'
  | 'consent_acknowledged_policy';
export type SyncedColumn = Exclude<keyof NoteItem, OwnColumn>;
export type SyncedNote = Pick<NoteItem, SyncedColumn>;

/** All columns of a note that travel with it. The first of each part holds its words. */
const NOTE_FIELDS = {
  title: { field: 'title', part: 'title', read: (value: unknown) => textOrNull(value) ?? 'Untitled Note' },
  auto_title: text('autoTitle', 'title'),
  content: { field: 'content', part: 'text', read: textOf },
  enhanced_content: text('enhancedContent', 'summary'),
  enhancement_prompt: text('enhancementPrompt', 'summary'),
  enhanced_at_content_hash: text('enhancedAtContentHash', null),
  transcript: text('transcript', 'transcript'),
  transcript_meta: text('transcriptMeta', 'meeting'),
  audio_duration_seconds: number('audioDurationSeconds', 'meeting'),
  participants: text('participants', 'meeting'),
  calendar_event_id: text('calendarEventId', 'meeting'),
  diarization_enabled: {
    field: 'diarizationEnabled',
    part: 'meeting',
    read: (value: unknown) => (value === 0 || value === 1 ? value : null),
  },
  expected_speaker_count: number('expectedSpeakerCount', 'meeting'),
  note_type: {
    field: 'noteType',
    part: null,
    read: (value: unknown) => (isNoteType(value) ? value : 'personal'),
  },
  source_file: text('sourceFile', null),
  updated_at: text('editedAt', null),
  deleted_at: text('deletedAt', null),
} satisfies Record<SyncedColumn, NoteField>;

const COLUMNS = Object.entries(NOTE_FIELDS) as Array<[SyncedColumn, NoteField]>;

export const noteReaders: Record<string, NoteField['read']> = Object.fromEntries(
  COLUMNS.map(([, { field, read }]) => [field, read]),
);

export const fieldsOfPart = (part: NotePart): string[] =>
  COLUMNS.flatMap(([, row]) => (row.part === part ? [row.field] : []));

/** What a row holds, as its record says it. */
const fieldsFrom = (note: SyncedNote): Fields =>
  Object.fromEntries(COLUMNS.map(([column, { field }]) => [field, note[column]]));

/** How its owner asks a model, and which file it was. */
const OWNERS_ALONE = ['enhancement_prompt', 'source_file'] as const;

/** No page shows them, so they stay in the owner's row, and no team's record has them. */
export const ownersFields = (note: SyncedNote | null) =>
  Object.fromEntries(OWNERS_ALONE.map((column) => [column, note?.[column] ?? null]));

/** In place of a mark that begins with the first words of the note, as they were once. */
export const CHANGED_SINCE = 'changed';

/** What a team gets of a row: nothing that the note was, or was called, before they could read it. */
function sharedFrom(note: SyncedNote): Fields {
  const { title, auto_title, content, transcript, enhanced_at_content_hash: mark } = note;
  const isCurrent = !mark || mark === summarySourceHash(content, transcript);
  return fieldsFrom({
    ...note,
    ...ownersFields(null),
    auto_title: auto_title === title ? title : null,
    enhanced_at_content_hash: isCurrent ? mark : CHANGED_SINCE,
  });
}

export const fieldsIn = (space: string, note: SyncedNote): Fields =>
  space === PERSONAL ? fieldsFrom(note) : sharedFrom(note);

type Columns = { [Column in SyncedColumn]: ReturnType<(typeof NOTE_FIELDS)[Column]['read']> };

/** What a record says, as its row holds it. A field that is not what it should be never fails a page. */
export const columnsOf = (payload: Fields): Columns =>
  Object.fromEntries(COLUMNS.map(([column, { field, read }]) => [column, read(payload[field])])) as Columns;

export interface SpeakerName {
  id: string;
  name: string;
  source: string | null;
}

export const bySpeakerId = (one: SpeakerName, other: SpeakerName): number => (one.id < other.id ? -1 : 1);

export const speakersIn = (payload: Fields): SpeakerName[] =>
  recordsOf(payload.speakers)
    .flatMap(({ id, name, source }) =>
      typeof id === 'string' && typeof name === 'string' ? { id, name, source: textOrNull(source) } : [],
    )
    .sort(bySpeakerId);
