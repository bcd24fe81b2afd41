import { createHash } from 'node:crypto';
import type { CalendarEvent } from '../../../shared/bridge/calendarRecords.ts';
import type { NoteLabelLink } from '../../../shared/bridge/labelRecords.ts';
import type { NoteItem } from '../../../shared/bridge/noteRecords.ts';
import { isoLocal } from '../../../shared/isoTime.ts';
import { isEpochStamp } from '../../../shared/meetings/transcript/segmentFields.ts';
import { originOfLines } from '../../../shared/meetings/transcript/timeline.ts';
import { noteOrigin } from '../../../shared/meetings/view/index.ts';
import { parseDbTimestamp } from '../../../shared/storage/dbTimestamp.ts';
import { buildParticipants } from '../../../shared/transcripts/buildParticipants.ts';
import {
  hasText,
  parseTranscript,
  type StoredSegment,
} from '../../../shared/transcripts/transcriptEntries.ts';
import { trimmed } from '../../storage/values.ts';
import type { ArchiveFacts, PipelineFacts } from './archiveFacts.ts';
import { buildSpeakers, type KnownSpeakers, speakerIds } from './exportSpeakers.ts';
import { isConfirmed } from './isConfirmed.ts';

/** Of the document's shape and meaning. Raising it changes every revision. */
const EXPORT_VERSION = 1;
const SECONDS_PER_WORD = 0.35;
const SHORTEST_SECONDS = 0.6;
/** An importer's key. A path never matches, and so stays on this machine. */
const IMPORT_ID = /^[a-z][\w-]*:[\w:-]+$/i;

export type ExportedNote = Pick<
  NoteItem,
  | 'id'
  | 'title'
  | 'note_type'
  | 'source_file'
  | 'audio_duration_seconds'
  | 'created_at'
  | 'participants'
  | 'deleted_at'
  | 'transcript'
  | 'transcript_meta'
>;

export interface ExportInput extends KnownSpeakers {
  note: ExportedNote;
  labels: readonly NoteLabelLink[];
  calendarEvent: Pick<CalendarEvent, 'summary' | 'start_time' | 'end_time'> | null;
  archive: ArchiveFacts | null;
  pipeline: PipelineFacts;
  selfEmails: readonly string[];
}

export type TranscriptExportDocument = NonNullable<ReturnType<typeof buildTranscriptExport>>;

type Line = StoredSegment & { text: string };

export const kindOf = (noteType: string) =>
  noteType === 'meeting' || noteType === 'upload' ? noteType : 'note';

function clockZero(lines: readonly Line[], { archive, note }: ExportInput): number | null {
  const begun = noteOrigin(note, archive?.startedAtMs ?? null) ?? originOfLines(lines);
  return begun ?? parseDbTimestamp(note.created_at)?.getTime() ?? null;
}

function estimatedEnd(text: string, start: number, nextStart = start): number {
  const words = text.split(/\s+/).filter((piece) => /[\p{L}\p{N}]/u.test(piece)).length;
  const end = start + Math.max(SHORTEST_SECONDS, words * SECONDS_PER_WORD);
  return nextStart > start ? Math.min(end, nextStart) : end;
}

const thousandths = (seconds: number): number => Math.max(0, Math.round(seconds * 1000) / 1000);

/** In the order of their starts, in seconds from the zero. A line without a time follows the one before it. */
function onTimeline(lines: readonly Line[], zero: number | null, originMs: number | null) {
  const shift = zero !== null && originMs !== null ? (originMs - zero) / 1000 : 0;
  const secondsOf = (time = Number.NaN) => {
    if (!Number.isFinite(time)) return undefined;
    return isEpochStamp(time) ? (time - (zero ?? time)) / 1000 : time + shift;
  };
  let reached = 0;
  const placed = lines.map((line) => {
    reached = secondsOf(line.timestamp) ?? reached;
    return { line, start: reached };
  });
  return placed
    .sort((one, other) => one.start - other.start)
    .map(({ line, start }, index) => {
      const stored = secondsOf(line.endTimestamp) ?? -Infinity;
      const end = stored >= start ? stored : estimatedEnd(line.text, start, placed[index + 1]?.start);
      return { line, start: thousandths(start), end: thousandths(end) };
    });
}

function durationOf({ note, archive }: ExportInput, zero: number | null, ends: readonly number[]): number {
  const archived = zero === null ? 0 : ((archive?.endMs ?? zero) - zero) / 1000;
  const known = [Number(note.audio_duration_seconds), archived].find((seconds) => seconds > 0);
  return Math.round(known ?? ends.reduce((last, end) => Math.max(last, end), 0));
}

const buildLabels = (links: readonly NoteLabelLink[]) =>
  links
    .toSorted(
      (one, other) =>
        one.name.toLowerCase().localeCompare(other.name.toLowerCase(), 'en') || one.label_id - other.label_id,
    )
    .map((link) => ({
      name: link.name,
      kb_space: trimmed(link.kb_space) || null,
      state: link.state,
      source: link.source,
      confirmed: isConfirmed(link),
    }));

/**
 * A note's transcript for outside tools; null when it holds no text. The order of its keys and its rounding are fixed,
 * as `rev` is a hash of the rest: it changes exactly when the document does.
 */
export function buildTranscriptExport(input: ExportInput) {
  const { note, calendarEvent: event } = input;
  const lines = parseTranscript(note.transcript).filter(hasText);
  if (lines.length === 0) return null;
  const zero = clockZero(lines, input);
  const timed = onTimeline(lines, zero, input.archive?.originMs ?? null);
  const spoken = timed.map(({ line }) => line);
  const speakerIdOf = speakerIds(spoken, input);
  const origin = trimmed(note.source_file);
  const content = {
    title: note.title ?? '',
    kind: kindOf(note.note_type),
    started_at: isoLocal(zero),
    duration_seconds: durationOf(
      input,
      zero,
      timed.map(({ end }) => end),
    ),
    calendar: event && {
      title: trimmed(event.summary) || null,
      start: event.start_time,
      end: event.end_time,
    },
    participants: buildParticipants(note.participants, input.selfEmails),
    labels: buildLabels(input.labels),
    speakers: buildSpeakers(spoken, speakerIdOf, input),
    segments: timed.map(({ line, start, end }) => ({
      start,
      end,
      speaker: speakerIdOf(line),
      text: line.text,
    })),
    pipeline: input.pipeline,
    source: { imported_from: IMPORT_ID.test(origin) ? origin : null },
    deleted: Boolean(note.deleted_at),
  };
  const hashed = `orvane-transcript-export/${EXPORT_VERSION}\n${JSON.stringify({ id: note.id, ...content })}`;
  return { id: note.id, rev: createHash('sha256').update(hashed).digest('hex').slice(0, 32), ...content };
}
