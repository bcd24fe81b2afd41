/*
 * Reads and writes the transcriptions table, including the texts that a later hearing replaced,
 * and derives from each row the name of its recording. Most methods run inside the store's
 * operation wrapper under a label for the failure. Methods that delete dictations also call
 * expectChanges on the word index, and a changed text or a fresh completion invalidates the
 * analytics scanned so far. Completing a dictation and restoring a former text both end in one
 * private method, which writes text, status, audio columns and former texts in turn and then reads
 * the row back. Nothing here touches a file: callers get recording names and delete the files
 * themselves.
 */
import { randomUUID } from 'node:crypto';
import type {
  ExpiredHistory,
  HeardText,
  SaveTranscriptionOptions,
  TranscriptionItem,
  TranscriptionStatus,
} from '../../../shared/bridge/history.ts';
import { toDbTimestamp } from '../../../shared/storage/dbTimestamp.ts';
import { asFileName } from '../files/fileNames.ts';
import { type FileOwner, fileOwner } from '../files/fileOwner.ts';
import { invalidateAnalyticsHistoryFromTranscription } from '../insights/analyticsHistory.ts';
import type { WordIndex } from '../search/wordIndex.ts';
import type { Store } from '../store.ts';

/** How a kept recording was transcribed. */
interface TranscriptionAudio {
  hasAudio: boolean;
  audioDurationMs: number | null;
  provider: string | null;
  model: string | null;
}

/** In SQL, whose the recording of a dictation is: see `numbered_files`. */
const RECORDING = `
  iif(id <= (SELECT up_to FROM numbered_files WHERE of_table = 'transcriptions'), id, client_transcription_id)`;

/**
 * A number for rows up to the mark in numbered_files, otherwise the client's transcription id.
 */
type RecordingOwner = number | string;

/**
 * With the mark at 13, the row with id 13 gives "13", while row 14 gives its client id. That id
 * comes from outside, so it passes through asFileName first.
 */
const recordingName = (owner: RecordingOwner): string =>
  typeof owner === 'number' ? String(owner) : asFileName(owner);

/** Of each dictation; who hears it again so often has a better one among them. */
const MOST_FORMER_TEXTS = 5;

/**
 * Oldest first, newest last. A null column means that nothing was ever replaced.
 */
const formerTextsOf = ({ former_texts: texts }: TranscriptionItem): HeardText[] =>
  texts ? JSON.parse(texts) : [];

/**
 * Takes provider and model along with the text, so that a restored text again names what produced
 * it.
 */
const heardTextOf = ({ text, raw_text: rawText, provider, model }: TranscriptionItem): HeardText => ({
  text,
  rawText,
  provider,
  model,
});

/** The dictation history: one row a dictation, whatever became of it. */
export class DictationHistory {
  readonly #store: Store;
  readonly #index: Pick<WordIndex, 'expectChanges'>;

  constructor(store: Store, index: Pick<WordIndex, 'expectChanges'>) {
    this.#store = store;
    this.#index = index;
  }

  /**
   * Inserts one row and returns it as stored, through RETURNING, so the id and the column defaults
   * need no second query. A client id that is already taken makes the insert throw, and no row is
   * added.
   */
  saveTranscription(
    text: string,
    rawText: string | null = null,
    options: SaveTranscriptionOptions = {},
  ): { id: number; success: true; transcription: TranscriptionItem } {
    return this.#store.operation('Error saving transcription', () => {
      const insert = this.#store.sql<TranscriptionItem>(`
        INSERT INTO transcriptions (
          text, raw_text, timestamp, status, error_message, error_code, error_details, route_kind,
          client_transcription_id)
        VALUES (
          @text, @rawText, COALESCE(@spokenAt, CURRENT_TIMESTAMP), @status, @errorMessage, @errorCode, @errorDetails,
          @routeKind, @clientId)
        RETURNING *`);
      // A null spokenAt lets COALESCE fall back to the database's current time. Without a client
      // id a random one is made, since later recordings are named by it.
      const transcription = insert.get({
        text,
        rawText,
        spokenAt: toDbTimestamp(options.analyticsOccurredAt),
        status: options.status ?? 'completed',
        errorMessage: options.errorMessage ?? null,
        errorCode: options.errorCode ?? null,
        errorDetails: options.errorDetails ? JSON.stringify(options.errorDetails) : null,
        routeKind: options.routeKind ?? null,
        clientId: options.clientTranscriptionId ?? randomUUID(),
      }) as TranscriptionItem;
      return { id: transcription.id, success: true, transcription };
    });
  }

  /** Newest first. */
  getTranscriptions(
    limit = 50,
    { includeDiscarded = false }: { includeDiscarded?: boolean } = {},
  ): TranscriptionItem[] {
    // Spliced into the SQL as one of two fixed strings; the limit, which comes from the caller, is
    // bound as a parameter.
    const shown = includeDiscarded ? '' : "AND status <> 'discarded'";
    return this.#store.operation('Error getting transcriptions', () =>
      this.#store
        .sql<TranscriptionItem>(
          `SELECT * FROM transcriptions WHERE deleted_at IS NULL ${shown} ORDER BY timestamp DESC LIMIT ?`,
        )
        .all(limit),
    );
  }

  /**
   * Unlike the list, this also finds a row whose deleted_at is set, or which was discarded.
   */
  getTranscriptionById(id: number): TranscriptionItem | null {
    return this.#store.operation('Error getting transcription by id', () => this.#row(id));
  }

  /** The one that began at this very moment. */
  findTranscriptionOf(timestamp: string | null): TranscriptionItem | null {
    // A null timestamp matches no row, because in SQL nothing equals NULL.
    const spokenThen = 'SELECT * FROM transcriptions WHERE timestamp = ? AND deleted_at IS NULL';
    return this.#store.sql<TranscriptionItem>(spokenThen).get(timestamp) ?? null;
  }

  deleteTranscription(id: number): { success: boolean; id: number } {
    return this.#store.operation('Error deleting transcription', () => {
      const { changes } = this.#store.sql('DELETE FROM transcriptions WHERE id = ?').run(id);
      this.#index.expectChanges();
      return { success: changes > 0, id };
    });
  }

  /** The counters go as well. One of a dictation that is still under way stays away, told by its time. */
  clearTranscriptions(): { cleared: number; success: true } {
    return this.#store.operation('Error clearing transcriptions', () => {
      // The count comes from this statement, so counters deleted further down are not part of
      // cleared.
      const { changes } = this.#store.sql('DELETE FROM transcriptions').run();
      this.#index.expectChanges();
      // The mark only moves forward: a stored 2020 gives way to the present, while a later mark
      // stays. MAX compares text here, which works because ISO timestamps in UTC sort in order of
      // time.
      this.#store
        .sql(`
          INSERT INTO analytics_device_clear_state (id, cleared_through) VALUES (1, ?)
          ON CONFLICT (id) DO UPDATE SET cleared_through = MAX(cleared_through, excluded.cleared_through)`)
        .run(new Date().toISOString());
      this.#store.sql('DELETE FROM analytics_events').run();
      return { cleared: changes, success: true };
    });
  }

  countExpiredBefore(days: number): Pick<ExpiredHistory, 'dictations' | 'counters'> {
    // A table name cannot be bound as a parameter, so it is spliced in; the two calls below pass
    // fixed names. Age is taken from created_at, when the row was stored, and not from timestamp,
    // when the words were spoken. For 7 days the bound modifier is "-7 days".
    const count = (table: string) =>
      this.#store
        .sql<number>(`SELECT COUNT(*) FROM ${table} WHERE created_at < datetime('now', ?)`)
        .pluck()
        .get(`-${days} days`) ?? 0;
    return { dictations: count('transcriptions'), counters: count('analytics_events') };
  }

  /** Counters can outlive their dictations, so they are purged by their own age. */
  deleteTranscriptionsExpiredBefore(days: number): {
    ids: number[];
    recordings: string[];
    analyticsPurged: number;
  } {
    return this.#store.operation('Error purging expired transcriptions', () => {
      // Computed once, so that dictations and counters are measured against the same moment.
      const cutoff = this.#store.sql<string>("SELECT datetime('now', ?)").pluck().get(`-${days} days`);
      // The owner has to come back from the DELETE itself, because afterwards there is no row left
      // to derive the file name from.
      const expired = this.#store
        .sql<{ id: number; owner: RecordingOwner }>(
          `DELETE FROM transcriptions WHERE created_at < ? RETURNING id, ${RECORDING} AS owner`,
        )
        .all(cutoff);
      if (expired.length > 0) this.#index.expectChanges();
      const counters = this.#store.sql('DELETE FROM analytics_events WHERE created_at < ?');
      // ids and recordings come from the same rows in the same order; the counters are deleted
      // only when run is called here.
      return {
        ids: expired.map(({ id }) => id),
        recordings: expired.map(({ owner }) => recordingName(owner)),
        analyticsPurged: counters.run(cutoff).changes,
      };
    });
  }

  /**
   * Overwrites all four audio columns, so a caller that wants to keep one must pass its present
   * value. An id without a row changes nothing and still answers success.
   */
  updateTranscriptionAudio(id: number, audio: TranscriptionAudio): { success: true } {
    return this.#store.operation('Error updating transcription audio', () => {
      this.#store
        .sql(`
          UPDATE transcriptions SET has_audio = ?, audio_duration_ms = ?, provider = ?, model = ? WHERE id = ?`)
        .run(audio.hasAudio ? 1 : 0, audio.audioDurationMs, audio.provider, audio.model, id);
      return { success: true };
    });
  }

  updateTranscriptionText(id: number, text: string, rawText: string | null): { success: true } {
    return this.#store.operation('Error updating transcription text', () => {
      const row = this.#row(id);
      // Needs the row as it was before the UPDATE. Saving an identical text leaves the analytics
      // alone.
      if (row && (row.text !== text || row.raw_text !== rawText)) this.#countAnew(id);
      this.#store.sql('UPDATE transcriptions SET text = ?, raw_text = ? WHERE id = ?').run(text, rawText, id);
      return { success: true };
    });
  }

  updateTranscriptionStatus(
    id: number,
    status: TranscriptionStatus,
    errorMessage: string | null = null,
    errorCode: string | null = null,
  ): { success: true } {
    return this.#store.operation('Error updating transcription status', () => {
      const row = this.#row(id);
      // Only the step into completed counts anew. Completing a row that is already completed does
      // not, nor does discarding one.
      if (row && row.status !== status && status === 'completed') this.#countAnew(id);
      // error_details is emptied on each change of status, and the message and code are as well
      // unless the caller passes new ones.
      this.#store
        .sql(`
          UPDATE transcriptions SET status = ?, error_message = ?, error_code = ?, error_details = NULL
          WHERE id = ?`)
        .run(status, errorMessage, errorCode, id);
      return { success: true };
    });
  }

  /** The row of a recording that was heard again. Null when it was deleted in the meantime. */
  completeTranscription(id: number, heard: HeardText): TranscriptionItem | null {
    return this.#store.operation('Error completing transcription', () => {
      const row = this.#row(id);
      if (!row) return null;
      // An empty text, as a failed dictation has, is not worth keeping, and neither is one that
      // the new hearing merely repeats. Hearing "good", "bad", "bad", "worse" on an empty row
      // leaves "good" and "bad" as former texts.
      const isOther = row.text !== '' && row.text !== heard.text;
      const former = isOther ? [...formerTextsOf(row), heardTextOf(row)] : formerTextsOf(row);
      // Takes the last five, so a sixth former text pushes out the oldest.
      return this.#replaceText(row, heard, former.slice(-MOST_FORMER_TEXTS));
    });
  }

  /** Puts the newest of the former texts back. The one that it replaces becomes the oldest, so none is ever lost. */
  restoreFormerText(id: number): TranscriptionItem | null {
    return this.#store.operation('Error restoring a former text', () => {
      const row = this.#row(id);
      const former = row ? formerTextsOf(row) : [];
      const restored = former.pop();
      // The list keeps its length, so no limit is needed here. With "worse" in place and good, bad
      // behind it, "bad" comes back and the list becomes worse, good; repeated calls go round
      // through all of them. Without a former text the row returns unchanged, and a missing row
      // gives null.
      return row && restored ? this.#replaceText(row, restored, [heardTextOf(row), ...former]) : row;
    });
  }

  /** The end of its file's name, which no other database gives to the recording of another dictation. */
  recordingNameOf(id: number): string | null {
    const owner = this.#store
      .sql<RecordingOwner>(`SELECT ${RECORDING} FROM transcriptions WHERE id = ?`)
      .pluck()
      .get(id);
    return owner === undefined ? null : recordingName(owner);
  }

  /** Of dictations that never became a text: their words stand nowhere else. */
  unheardRecordings(): string[] {
    // Blank text counts as none, because trim removes the spaces before the comparison.
    return this.#store
      .sql<RecordingOwner>(`
        SELECT ${RECORDING} FROM transcriptions WHERE status IN ('failed', 'pending') AND trim(text) = ''`)
      .pluck()
      .all()
      .map(recordingName);
  }

  ownerOfRecording(recording: string): FileOwner {
    return fileOwner(this.#store, 'transcriptions', recording);
  }

  /** For recordings that are gone. */
  clearAudioFlags(recordings: readonly string[]): void {
    this.#store.operation('Error clearing audio flags', () => {
      // The names are compared here and not in SQL, since recordingName may rewrite a client id
      // through asFileName.
      const rows = this.#store
        .sql<{ id: number; owner: RecordingOwner }>(
          `SELECT id, ${RECORDING} AS owner FROM transcriptions WHERE has_audio = 1`,
        )
        .all();
      const gone = new Set(recordings);
      const ids = rows.filter(({ owner }) => gone.has(recordingName(owner))).map(({ id }) => id);
      // The ids travel as one JSON array that json_each unfolds, so a single parameter serves
      // however many there are. Only the flag is cleared; duration, provider and model stay.
      this.#store
        .sql('UPDATE transcriptions SET has_audio = 0 WHERE id IN (SELECT value FROM json_each(?))')
        .run(JSON.stringify(ids));
    });
  }

  clearAllAudioFlags(): void {
    this.#store.operation('Error clearing audio flags', () =>
      this.#store.sql('UPDATE transcriptions SET has_audio = 0 WHERE has_audio = 1').run(),
    );
  }

  /**
   * The final step of both hearing again and restoring. It trusts the caller to have trimmed the
   * former texts, and stores null instead of an empty list.
   */
  #replaceText(
    { id, audio_duration_ms: audioDurationMs, has_audio }: TranscriptionItem,
    { text, rawText, provider, model }: HeardText,
    formerTexts: readonly HeardText[],
  ): TranscriptionItem | null {
    // Goes through the public methods so that their checks for counting anew apply: a changed text
    // or a status that was not yet completed invalidates the analytics.
    this.updateTranscriptionText(id, text, rawText);
    this.updateTranscriptionStatus(id, 'completed');
    // The recording is still the same one, so its flag and duration are written back as they were;
    // only provider and model come from the new hearing.
    this.updateTranscriptionAudio(id, { hasAudio: has_audio === 1, audioDurationMs, provider, model });
    this.#store
      .sql('UPDATE transcriptions SET former_texts = ? WHERE id = ?')
      .run(formerTexts.length > 0 ? JSON.stringify(formerTexts) : null, id);
    return this.#row(id);
  }

  #row(id: number): TranscriptionItem | null {
    return this.#store.sql<TranscriptionItem>('SELECT * FROM transcriptions WHERE id = ?').get(id) ?? null;
  }

  /**
   * Moves the scanned mark back to just before this row: changing row 3 under a mark of 50 leaves
   * the mark at 2.
   */
  #countAnew(id: number): void {
    invalidateAnalyticsHistoryFromTranscription(this.#store, id);
  }
}
