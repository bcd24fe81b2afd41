import type { TranscriptSegment } from '../../../shared/bridge/meetingRecords.ts';
import type { NoteItem } from '../../../shared/bridge/noteRecords.ts';
import { groupBy } from '../../../shared/groupBy.ts';
import {
  earliestStart,
  type MeetingAudioMeta,
  secondsBetween,
  timelineOrigin,
} from '../../../shared/meetings/audioMeta.ts';
import type { StoredTranscriptSegment } from '../../../shared/meetings/transcript/segmentFields.ts';
import { serializeTranscriptSegments } from '../../../shared/meetings/transcript/transcriptSegments.ts';
import { anchorPatch, parseTranscriptMeta } from '../../../shared/meetings/view/index.ts';
import { centroidOf, toBlob } from '../../../shared/speakers/voiceVector.ts';
import type { DatabaseManager } from '../../storage/databaseManager.ts';
import { buildNoteSegments, type NoteSegments } from '../alignment/buildNoteSegments.ts';
import {
  resolveRecordedNoteType,
  storedLines,
  transcriptHasSystemAudio,
} from '../alignment/recordedNoteType.ts';
import type { MeetingAudioArchive } from '../archive/meetingAudioArchive.ts';
import type { PassResult } from './reprocessMeeting.ts';

/** A goodbye after the call's last sound is no conversation of its own. */
const SPLIT_MIN_WORDS = 25;

export interface SavingNeeds {
  archive: MeetingAudioArchive;
  database: Pick<DatabaseManager, 'notes' | 'meetingNotes' | 'speakers' | 'operation'>;
  afterCallTitle(note: NoteItem): string;
}

export interface SavedRebuild extends NoteSegments {
  /** Null when no word fell into the call, and the note stays as it was. */
  updated: NoteItem | null;
  /** Holds what was said after the call. */
  splitOff: NoteItem | null;
  earlierSplit: number | null;
}

const wordsIn = (lines: readonly TranscriptSegment[]): number =>
  lines.reduce((count, { text }) => count + (text.match(/\S+/g)?.length ?? 0), 0);

/** Writes a pass's result in one transaction. It is no edit, so the note keeps its place in every list. */
export function saveRebuiltNote(
  note: NoteItem,
  meta: MeetingAudioMeta,
  result: PassResult,
  needs: SavingNeeds,
): SavedRebuild {
  const [earlierSplit = null] = needs.archive.splitNoteIds(note.id);
  const lines = divideLines(note, meta, result, earlierSplit, needs);
  return needs.database.operation('Error saving a rebuilt transcript', () => ({
    ...lines,
    earlierSplit,
    updated: lines.call.length > 0 ? replaceTranscript(note, meta, lines, result, needs) : null,
    splitOff: lines.afterCall.length > 0 ? splitOff(note, meta, lines.afterCall, result, needs) : null,
  }));
}

/** A note is split once at most. Talk after the call that has no note of its own stays at the end of this one. */
function divideLines(
  note: NoteItem,
  meta: MeetingAudioMeta,
  result: PassResult,
  earlierSplit: number | null,
  { archive, database }: SavingNeeds,
): NoteSegments {
  const previous = storedLines(note.transcript);
  const fixedIds = result.run.speakersReused ? meta.pipeline?.speakerIds : undefined;
  const inheritance = { fixedIds, origin: timelineOrigin(meta) };
  const lines = buildNoteSegments(result, previous, inheritance);
  if (earlierSplit === null && wordsIn(lines.afterCall) >= SPLIT_MIN_WORDS) return lines;
  const splitNote = earlierSplit === null ? null : database.notes.getNote(earlierSplit);
  if (splitNote && !splitNote.deleted_at && holdsEndOf(meta, archive.read(splitNote.id)))
    return { ...lines, afterCall: [] };
  const segments = result.segments.map((segment) => ({ ...segment, afterCall: false }));
  return buildNoteSegments({ ...result, segments }, previous, inheritance);
}

/** False when the meeting was resumed after its split: the talk after its last call is then in no other note. */
function holdsEndOf(meeting: MeetingAudioMeta, split: MeetingAudioMeta | null): boolean {
  const last = meeting.sessions.at(-1);
  if (!last || meeting.sessions.length === 1) return true;
  const lastStart = secondsBetween(timelineOrigin(meeting), earliestStart(last));
  return split?.splitFrom !== undefined && split.splitFrom.startSeconds >= lastStart;
}

const voicesOf = (lines: readonly StoredTranscriptSegment[]) =>
  new Set(lines.flatMap(({ speaker }) => speaker ?? []));

function replaceTranscript(
  { id: noteId, note_type, transcript: replaced, transcript_meta }: NoteItem,
  meta: MeetingAudioMeta,
  { call, speakerIds }: NoteSegments,
  { embeddings }: PassResult,
  { database }: SavingNeeds,
): NoteItem | null {
  const transcript = serializeTranscriptSegments(call);
  // After a crash nobody has said yet that it was a call
  const isCall = note_type === 'personal' && transcriptHasSystemAudio(transcript);
  const changes = { transcript, ...(isCall && { note_type: 'meeting' as const }) };
  database.notes.updateNote(noteId, changes, { touch: false, origin: 'meeting' });
  // Other devices have no sound that would say from when these lines count
  const anchor = anchorPatch(parseTranscriptMeta(transcript_meta), timelineOrigin(meta));
  database.meetingNotes.updateNoteTranscriptMeta(noteId, anchor);
  const [before, kept] = [voicesOf(storedLines(replaced)), voicesOf(call)];
  // Another device's lines may have taken the place of those whose voices had names. New voices get their numbers
  database.speakers.pruneNoteSpeakers(
    noteId,
    [...kept].filter((voice) => before.has(voice)),
  );
  const voices = [...groupBy(embeddings, ([cluster]) => speakerIds[cluster])].flatMap(
    ([speaker, clusters]) => {
      const voice = centroidOf(clusters.map(([, vector]) => vector));
      return speaker && voice && kept.has(speaker) ? [[speaker, toBlob(voice)] as const] : [];
    },
  );
  if (voices.length > 0) database.speakers.saveNoteSpeakerEmbeddings(noteId, Object.fromEntries(voices));
  return database.notes.getNote(noteId);
}

function splitOff(
  meeting: NoteItem,
  meta: MeetingAudioMeta,
  lines: readonly TranscriptSegment[],
  { callEndedAt }: PassResult,
  { database: { notes }, afterCallTitle }: SavingNeeds,
): NoteItem {
  const [title, transcript] = [afterCallTitle(meeting), serializeTranscriptSegments(lines)];
  const type = resolveRecordedNoteType({
    currentType: meeting.note_type,
    systemAudioHeard: false,
    transcript,
  });
  const seconds = lines.at(-1)?.endTimestamp ?? null;
  const { note } = notes.saveNote(title, '', type, null, seconds, meeting.folder_id, meeting.space_id);
  const origin = timelineOrigin(meta);
  if (origin !== null) notes.setNoteCreatedAt(note.id, origin + (callEndedAt ?? 0) * 1000);
  // Marked as automatic, the title may be replaced by one that is made from the transcript.
  return notes.updateNote(note.id, { transcript, auto_title: title }).note ?? note;
}
