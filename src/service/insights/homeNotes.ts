/*
 * Turns one row of the notes table into the entry that Home shows for it. A query selects
 * HOME_NOTE_COLUMNS, and toHomeNote joins those columns with what the note cache gives for the
 * transcript. Where two sources can supply a value, one goes first: the summary before the
 * transcript for the preview, the start found in the transcript before the creation time.
 */
import type { HomeNote } from '../../shared/bridge/home.ts';
import { parseAttendeeList } from '../../shared/calendar/attendees.ts';
import { fieldsOf, listOf, parseJson, recordsOf, textOf } from '../../shared/looseJson.ts';
import { peopleCount } from '../../shared/meetings/view/speakerRoster.ts';
import { parseDbTimestamp } from '../../shared/storage/dbTimestamp.ts';
import { NOTE_PREVIEW_SQL } from '../storage/notes/noteList.ts';
import { shownNameOf } from '../storage/notes/shownName.ts';
import { NOTE_SIGNATURE_COLUMNS, type NoteCache, type NoteSignature } from '../transcripts/noteCache.ts';
import { MAX_SUMMARY_CHARS, previewFromSummary, summarizeTranscript } from '../transcripts/previews.ts';

export interface HomeNoteRow extends NoteSignature {
  title: string | null;
  note_type: HomeNote['noteType'];
  created_at: string | null;
  participants: string | null;
  transcript_meta: string | null;
  calendar_event_id: string | null;
  folder_id: number | null;
  space_id: number | null;
  summary: string | null;
  opening: string | null;
}

/**
 * The aliases summary and opening have to match the fields of HomeNoteRow. The summary is cut in
 * SQL, so a long one is not loaded whole for a short preview.
 */
export const HOME_NOTE_COLUMNS = `
  ${NOTE_SIGNATURE_COLUMNS}, title, note_type, created_at, participants, transcript_meta, calendar_event_id, folder_id,
  space_id, substr(enhanced_content, 1, ${MAX_SUMMARY_CHARS}) AS summary,
  ${NOTE_PREVIEW_SQL} AS opening`;

const MAX_ATTENDEES = 3;

/** The others come first: the user's own face on every row tells nothing. */
function summarizeParticipants(stored: string | null): Pick<HomeNote, 'participantCount' | 'attendees'> {
  const participants = parseAttendeeList(stored);
  // The sort is stable: of five people with the user first, the next three remain in their stored
  // order.
  const attendees = participants
    .toSorted((a, b) => Number(Boolean(a.self)) - Number(Boolean(b.self)))
    .slice(0, MAX_ATTENDEES)
    .map(({ displayName, email }) => ({ name: textOf(displayName) || null, email: textOf(email) || null }));
  // Counts the whole list, not just the attendees that are left after the cut.
  return { participantCount: peopleCount(participants, []), attendees };
}

function countTranscriptMeta(stored: string | null): Pick<HomeNote, 'chapters' | 'actions' | 'openActions'> {
  const meta = fieldsOf(parseJson(stored ?? 'null'));
  const { chapters, actions } = fieldsOf(meta.insights);
  // Of three actions, one with its id in actionsDone leaves two open. An id there that no action
  // has changes nothing, as the count runs over the actions.
  const open = recordsOf(actions).filter(({ id }) => !listOf(meta.actionsDone).includes(id));
  return { chapters: listOf(chapters).length, actions: listOf(actions).length, openActions: open.length };
}

export function toHomeNote(row: HomeNoteRow, cache: NoteCache): HomeNote {
  // The row holds no transcript, only the signature fields that the cache takes.
  const transcript = cache.read(row, summarizeTranscript);
  // Null when the column yields no timestamp; startedAt is then null too, unless the transcript
  // has a start of its own.
  const createdAt = parseDbTimestamp(row.created_at)?.toISOString() ?? null;
  const summary = previewFromSummary(row.summary);
  return {
    id: row.id,
    // As the list of notes has it
    title: shownNameOf({
      title: row.title ?? '',
      content: row.opening ?? '',
      enhanced_content: null,
      transcript: null,
    }),
    noteType: row.note_type,
    createdAt,
    startedAt: (transcript.startedAtMs && new Date(transcript.startedAtMs).toJSON()) || createdAt,
    durationMs: transcript.durationMs,
    ...summarizeParticipants(row.participants),
    preview: summary ?? transcript.preview,
    previewSource: summary ? 'summary' : transcript.preview ? 'transcript' : null,
    ...countTranscriptMeta(row.transcript_meta),
    calendarEventId: row.calendar_event_id,
    folderId: row.folder_id,
    spaceId: row.space_id,
  };
}
