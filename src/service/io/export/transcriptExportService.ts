import { createHash } from 'node:crypto';
import { attempt } from '../../../shared/attempt.ts';
import type { NoteItem } from '../../../shared/bridge/noteRecords.ts';
import { isoUtc } from '../../../shared/isoTime.ts';
import { parseDbTimestamp } from '../../../shared/storage/dbTimestamp.ts';
import { mapInTurns } from '../../core/inTurns.ts';
import type { MeetingAudioArchive } from '../../meetings/archive/meetingAudioArchive.ts';
import type { DatabaseManager } from '../../storage/databaseManager.ts';
import { LIST_ORDER } from '../../storage/notes/noteList.ts';
import { archiveFacts, type PipelineFacts, pipelineOf } from './archiveFacts.ts';
import {
  buildTranscriptExport,
  type ExportedNote,
  type ExportInput,
  kindOf,
  type TranscriptExportDocument,
} from './transcriptExport.ts';

export interface TranscriptExportNeeds {
  database: Pick<DatabaseManager, 'sql' | 'speakers' | 'calendars' | 'labelLinks'>;
  archive: Pick<MeetingAudioArchive, 'read'>;
  isRecording(noteId: number): boolean;
  /** Its pass waits or runs. */
  isQueued(noteId: number): boolean;
  canRunPass(): boolean;
}

export interface TranscriptExportListEntry {
  id: number;
  rev: string;
  title: string;
  updated_at: string | null;
  kind: ReturnType<typeof kindOf>;
  pipeline: PipelineFacts['state'];
  deleted: boolean;
  has_transcript: true;
}

interface Revision {
  fingerprint: string;
  /** Null for a transcript without text. */
  rev: string | null;
}

type NoteRow = ExportedNote & Pick<NoteItem, 'updated_at' | 'calendar_event_id'>;

const NOTE_ROW = `
  SELECT id, title, note_type, source_file, audio_duration_seconds, created_at, updated_at, calendar_event_id,
    participants, deleted_at, transcript, transcript_meta
  FROM notes WHERE id = ? AND (? OR deleted_at IS NULL)`;
const TRANSCRIBED_NOTES = `
  SELECT id FROM notes WHERE (? OR deleted_at IS NULL) AND transcript NOT IN ('', '[]')`;

/** Of all that a document is made from. `updated_at` would not do: a pass rewrites a transcript without touching it. */
const fingerprintOf = ({ note: { transcript, ...note }, ...rest }: ExportInput): string =>
  createHash('sha1')
    .update(JSON.stringify([note, rest]))
    .update(transcript ?? '')
    .digest('hex');

/** Gathers what the export of a transcript needs. Its listing is polled, so it builds only the documents that changed. */
export class TranscriptExportService {
  readonly #needs: TranscriptExportNeeds;
  #revisions = new Map<number, Revision>();

  constructor(needs: TranscriptExportNeeds) {
    this.#needs = needs;
  }

  /** Holds one transcript in memory at a time, and lets a dictation in between. With a limit the newest come first. */
  async list({
    includeDeleted = false,
    limit = null,
  }: {
    includeDeleted?: boolean;
    limit?: number | null;
  } = {}): Promise<TranscriptExportListEntry[]> {
    const order = limit === null ? 'id' : LIST_ORDER;
    const ids = this.#needs.database
      .sql<number>(`${TRANSCRIBED_NOTES} ORDER BY ${order} LIMIT ?`)
      .pluck()
      .all(Number(includeDeleted), limit ?? -1);
    const read = this.#reader(ids, includeDeleted);
    const [known, revisions] = [this.#revisions, new Map<number, Revision>()];
    const entries = await mapInTurns(ids, (id): TranscriptExportListEntry[] => {
      const found = read(id);
      if (!found) return [];
      const { input, updatedAt } = found;
      const [fingerprint, last] = [fingerprintOf(input), known.get(id)];
      const rev = last?.fingerprint === fingerprint ? last.rev : (buildTranscriptExport(input)?.rev ?? null);
      revisions.set(id, { fingerprint, rev });
      if (rev === null) return [];
      const entry: TranscriptExportListEntry = {
        id,
        rev,
        title: input.note.title,
        updated_at: updatedAt && isoUtc(updatedAt.getTime()),
        kind: kindOf(input.note.note_type),
        pipeline: input.pipeline.state,
        deleted: Boolean(input.note.deleted_at),
        has_transcript: true,
      };
      return [entry];
    });
    this.#revisions = limit === null ? revisions : new Map([...known, ...revisions]);
    return entries.flat();
  }

  get(id: number, { includeDeleted = false } = {}): TranscriptExportDocument | null {
    const found = this.#reader([id], includeDeleted)(id);
    return found && buildTranscriptExport(found.input);
  }

  /** Reads once what all of these notes share. */
  #reader(ids: number[], includeDeleted: boolean) {
    const { database, archive, isRecording, isQueued } = this.#needs;
    const links = database.labelLinks.getLabelsForNotes(ids, { includeRejected: true });
    const profiles = new Map(database.speakers.getSpeakerProfiles().map((profile) => [profile.id, profile]));
    const selfEmails = [...database.calendars.getSelfEmails()].sort();
    const canRunPass = this.#needs.canRunPass();
    return (id: number) => {
      const row = database.sql<NoteRow>(NOTE_ROW).get(id, Number(includeDeleted));
      if (!row) return null;
      const { updated_at, calendar_event_id: eventId, ...note } = row;
      const mappings = database.speakers.getSpeakerMappings(id);
      const meta = attempt(() => archive.read(id), null);
      const input: ExportInput = {
        note,
        mappings,
        profiles: mappings.flatMap(({ profile_id }) => profiles.get(profile_id ?? 0) ?? []),
        labels: links[id] ?? [],
        calendarEvent: eventId ? database.calendars.getCalendarEventById(eventId) : null,
        archive: archiveFacts(meta),
        pipeline: pipelineOf(meta, { recording: isRecording(id), queued: isQueued(id), canRunPass }),
        selfEmails,
      };
      return { input, updatedAt: parseDbTimestamp(updated_at) };
    };
  }
}
