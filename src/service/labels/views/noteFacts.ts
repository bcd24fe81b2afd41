/*
 * Works out what a label's page shows of its notes, and adds those facts up into an overview. Rows
 * come from the database with a short head of each text, the transcript analysis comes through the
 * note cache, and speaker names are laid over it afterwards. The overview needs no further
 * reading: it is computed from the finished facts alone.
 */
import type { LabelNoteDetails, LabelOverview } from '../../../shared/bridge/labelRecords.ts';
import type { NoteItem } from '../../../shared/bridge/noteRecords.ts';
import { mapInTurns } from '../../core/inTurns.ts';
import { NOTE_WHEN_SQL } from '../../storage/notes/noteList.ts';
import type { Store } from '../../storage/store.ts';
import { metaCounts } from '../../transcripts/metaCounts.ts';
import { NOTE_SIGNATURE_COLUMNS, type NoteCache, type NoteSignature } from '../../transcripts/noteCache.ts';
import { mergePeople, type NoteWithPeople } from '../../transcripts/people.ts';
import { MAX_SUMMARY_CHARS, previewFromSummary } from '../../transcripts/previews.ts';
import { readSpeakerMappings } from '../../transcripts/speakerMappings.ts';
import {
  analyzeTranscript,
  type SpeakerMappingRow,
  speakersOf,
  type TranscriptAnalysis,
} from '../../transcripts/voices.ts';

/** What a label's page knows of one note. */
export interface NoteFacts extends NoteWithPeople {
  isRecording: boolean;
  /** Empty where the note's date cannot be read. */
  when: string;
  details: LabelNoteDetails;
}

/**
 * The signature columns are what the cache is given to read a note by; the rest is used directly
 * on each call.
 */
interface FactsRow
  extends NoteSignature,
    Pick<NoteItem, 'note_type' | 'audio_duration_seconds' | 'participants'> {
  transcript_meta: string | null;
  summary: string | null;
  content_head: string | null;
  sort_when: string;
}

/**
 * The ids arrive as one JSON array, so the statement stays the same for any number of them. Only
 * the beginnings of the long texts are fetched, which is enough for a summary line.
 */
const FACTS = `
  SELECT ${NOTE_SIGNATURE_COLUMNS}, note_type, audio_duration_seconds, participants, transcript_meta,
    substr(enhanced_content, 1, ${MAX_SUMMARY_CHARS}) AS summary, substr(content, 1, 2000) AS content_head,
    ${NOTE_WHEN_SQL} AS sort_when
  FROM notes WHERE id IN (SELECT value FROM json_each(?)) AND deleted_at IS NULL`;

/**
 * A transcript stored as an empty list takes two bytes and must not make a plain note a recording.
 */
const EMPTY_TRANSCRIPT_BYTES = '[]'.length;

function factsOf(row: FactsRow, analysis: TranscriptAnalysis, mappings?: SpeakerMappingRow[]): NoteFacts {
  // The seconds serve the analysis only and are taken off here; the share stays.
  const speakers = speakersOf(analysis, mappings).map(({ seconds: _seconds, ...speaker }) => speaker);
  const { actions: _actions, ...counts } = metaCounts(row.transcript_meta);
  // The longer of transcript and audio counts as the duration, so a note lacking one still has the
  // other. A speaker is unnamed if numbered, without a name, and not the user. The summary line
  // tries the enhanced text, then the typed text, then the transcript's opening, and is null if
  // all are empty.
  return {
    id: row.id,
    participants: row.participants,
    speakers,
    isRecording:
      row.note_type === 'meeting' ||
      row.note_type === 'upload' ||
      (row.transcript_bytes ?? 0) > EMPTY_TRANSCRIPT_BYTES,
    when: row.sort_when,
    details: {
      ...counts,
      speakers,
      durationSeconds: Math.round(Math.max(analysis.spanSeconds, row.audio_duration_seconds ?? 0)),
      unnamed: speakers.filter(({ you, name, number }) => !you && !name && number !== null).length,
      summaryLine:
        previewFromSummary(row.summary) ?? previewFromSummary(row.content_head) ?? (analysis.opening || null),
    },
  };
}

/** Of those notes that are live. Names come from the mappings each time, so a new one shows at once. */
export function readNoteFacts(
  store: Store,
  cache: NoteCache,
  noteIds: readonly number[],
): Promise<NoteFacts[]> {
  // Rows come in the database's order, not that of `noteIds`, so callers should match them by id.
  const rows = store.sql<FactsRow>(FACTS).all(JSON.stringify(noteIds));
  const mappings = readSpeakerMappings(store, noteIds);
  // Only the analysis goes through the cache. Mappings are applied outside it, since a renamed
  // speaker leaves the transcript itself unchanged.
  return mapInTurns(rows, (row) => factsOf(row, cache.read(row, analyzeTranscript), mappings.get(row.id)));
}

export function overviewOf(notes: readonly NoteFacts[], selfEmails: Iterable<string>): LabelOverview {
  const sum = (of: (details: LabelNoteDetails) => number) =>
    notes.reduce((total, { details }) => total + of(details), 0);
  const meetings = notes.filter(({ isRecording }) => isRecording).length;
  // Unreadable dates are empty and drop out here. The others sort as text, so first and last are
  // the two ends, or null when no date is left.
  const dates = notes.flatMap(({ when }) => when || []).sort();
  return {
    notes: notes.length,
    meetings,
    otherNotes: notes.length - meetings,
    totalSeconds: sum(({ durationSeconds }) => durationSeconds),
    firstAt: dates[0] ?? null,
    lastAt: dates.at(-1) ?? null,
    people: mergePeople(notes, selfEmails).map(({ noteIds: _noteIds, ...person }) => person),
    openActions: sum(({ openActions }) => openActions),
    withInsights: sum(({ hasInsights }) => Number(hasInsights)),
  };
}
