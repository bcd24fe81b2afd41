import type { NoteListItem } from '../../../../shared/bridge/noteRecords.ts';
import { type MeetingAudioMeta, tracksOf } from '../../../../shared/meetings/audioMeta.ts';
import { isEpochStamp } from '../../../../shared/meetings/transcript/segmentFields.ts';
import { parseDbTimestamp } from '../../../../shared/storage/dbTimestamp.ts';
import { parseImportSourceFile, sourceFileFor } from '../../../../shared/storage/importSource.ts';
import { parseTranscript } from '../../../../shared/transcripts/transcriptEntries.ts';
import type { MeetingAudioArchive } from '../../../meetings/archive/meetingAudioArchive.ts';
import type { DatabaseManager } from '../../../storage/databaseManager.ts';
import type { Recording } from './libraryItem.ts';

const OVERLAP_SKIP_RATIO = 0.5;
/** After a longer silence a live transcript goes on with another recording. */
const LONGEST_PAUSE_MS = 600_000;
const ALL_NOTES = 1_000_000;

export interface OwnNotesNeeds {
  database: Pick<DatabaseManager, 'notes' | 'noteLists' | 'importedNotes'>;
  archive: Pick<MeetingAudioArchive, 'read'>;
}

/** Epoch milliseconds. */
interface Stretch {
  start: number;
  end: number;
}

/** One stretch in which a note was recorded. */
export interface OwnRecording extends Stretch {
  noteId: number;
  title: string;
  /** Of a note that an import made. */
  importKey: string | undefined;
}

export interface EarlierImport {
  noteId: number;
  deleted: boolean;
  /** False only for the import's own note, when it has no audio. */
  isWhole: boolean;
}

const archivedStretches = ({ sessions }: MeetingAudioMeta): Stretch[] =>
  sessions.flatMap((session) => {
    const times = tracksOf(session).flatMap(([, { startedAt, durationSeconds }]) =>
      startedAt !== null && durationSeconds > 0 ? [startedAt, startedAt + durationSeconds * 1000] : [],
    );
    return times.length > 0 && session.source !== 'upload'
      ? { start: Math.min(...times), end: Math.max(...times) }
      : [];
  });

function transcribedStretches(transcript: unknown, createdAt: string): Stretch[] {
  const times = parseTranscript(transcript)
    .flatMap(({ timestamp, endTimestamp }) => [timestamp, endTimestamp].filter(Number.isFinite).map(Number))
    .sort((one, other) => one - other);
  const [first = 0, last = 0, created] = [times[0], times.at(-1), parseDbTimestamp(createdAt)?.getTime()];
  if (!isEpochStamp(last))
    return created ? [{ start: created + Math.min(0, first) * 1000, end: created + last * 1000 }] : [];
  const stretches: Stretch[] = [];
  for (const time of times.filter(isEpochStamp)) {
    const open = stretches.at(-1);
    if (open && time - open.end <= LONGEST_PAUSE_MS) open.end = time;
    else stretches.push({ start: time, end: time });
  }
  return stretches;
}

/** A file carries the time at which it was added, which says nothing of when it was recorded. */
const wasRecorded = ({ note_type, source_file }: NoteListItem): boolean =>
  note_type !== 'upload' && !/^(granola|macwhisper:session):/.test(source_file ?? '');

/** Each recording stands by itself: a note that was resumed days later does not cover the days between. */
export const listRecordings = ({ database, archive }: OwnNotesNeeds): OwnRecording[] =>
  database.noteLists
    .getNotes(null, ALL_NOTES)
    .filter(wasRecorded)
    .flatMap(({ id, title, source_file, created_at, has_transcript }) => {
      const meta = archive.read(id);
      const stretches = meta?.sessions.length
        ? archivedStretches(meta)
        : transcribedStretches(has_transcript && database.notes.getNote(id)?.transcript, created_at);
      return stretches.map((stretch) => ({
        ...stretch,
        noteId: id,
        title,
        importKey: parseImportSourceFile(source_file)?.key,
      }));
    });

/** The note that covers most of a recording, when that is more than half of it. */
export function findOverlappingNote(
  { kind, startedAt, durationSeconds }: Recording,
  recordings: readonly OwnRecording[],
) {
  if (kind === 'file' || startedAt === null || durationSeconds <= 0) return undefined;
  const length = durationSeconds * 1000;
  const shareOf = ({ start, end }: Stretch) =>
    (Math.min(end, startedAt + length) - Math.max(start, startedAt)) / length;
  const [best] = recordings
    .filter((own) => shareOf(own) > OVERLAP_SKIP_RATIO)
    .sort((one, other) => shareOf(other) - shareOf(one));
  return (
    best && { noteId: best.noteId, noteTitle: best.title, overlap: Math.round(shareOf(best) * 100) / 100 }
  );
}

/** By key. The import's own note stands for it; without that, the first part that was cut off it. */
export function earlierImports({ database, archive }: OwnNotesNeeds): Map<string, EarlierImport> {
  const notes = database.importedNotes
    .getNotesBySourcePrefix(sourceFileFor('macwhisper', ''))
    .flatMap((note) => {
      const origin = parseImportSourceFile(note.source_file);
      return origin ? { ...note, ...origin } : [];
    });
  const winnersLast = notes.sort((one, other) => (other.part ?? -1) - (one.part ?? -1));
  return new Map(
    winnersLast.map(({ key, id, deleted_at, part }) => [
      key,
      {
        noteId: id,
        deleted: deleted_at !== null,
        isWhole: part !== null || Boolean(archive.read(id)?.sessions.length),
      },
    ]),
  );
}
