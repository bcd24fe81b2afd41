import { randomUUID } from 'node:crypto';
import type { TranscriptionItem } from '../../../shared/bridge/history.ts';
import { clamp } from '../../../shared/clamp.ts';
import {
  countSpokenWords,
  inferHistoricalAnalyticsMode,
  localDateKey,
} from '../../../shared/insights/analytics.ts';
import { hasExplicitTimeZone, parseDbTimestamp, toSqliteTime } from '../../../shared/storage/dbTimestamp.ts';
import type { Store } from '../store.ts';
import { readClearMark } from './counters.ts';

interface BackfillBatch {
  complete: boolean;
  nextCursor: number;
  scanned: number;
  inserted: number;
  skipped: number;
}

type HistoryRow = Omit<TranscriptionItem, 'client_transcription_id'> & {
  client_transcription_id: string | null;
};

/** Which rules the counters were rebuilt by. A higher one has the whole history counted again. */
const ANALYTICS_HISTORY_BACKFILL_VERSION = 1;
const ANALYTICS_HISTORICAL_COUNTER_VERSION = 0;
const BATCH_SIZE = { usual: 250, most: 1000 };

/** Makes the rebuild of the counters pass a dictation again that changed since. Part of the caller's operation. */
export function invalidateAnalyticsHistoryFromTranscription(store: Store, id: number): void {
  store
    .sql(`
      INSERT INTO analytics_history_backfill_state (id, version) VALUES (1, @version)
      ON CONFLICT (id) DO UPDATE SET version = @version, scanned_through_transcription_id =
        CASE version WHEN @version THEN MIN(scanned_through_transcription_id, @resumeAfter) ELSE 0 END`)
    .run({ version: ANALYTICS_HISTORY_BACKFILL_VERSION, resumeAfter: Math.max(0, Math.trunc(id) - 1) });
}

/** Counts the completed dictations that have no counter: old ones, and those that a retry has completed. */
export class AnalyticsHistory {
  readonly #store: Store;

  constructor(store: Store) {
    this.#store = store;
  }

  getAnalyticsHistoryBackfillState(): { scannedThroughId: number; targetId: number } {
    return this.#store.operation('Error reading analytics history backfill state', () => ({
      scannedThroughId: this.#readCursor(),
      targetId: this.#store.sql<number | null>('SELECT MAX(id) FROM transcriptions').pluck().get() ?? 0,
    }));
  }

  /** Goes on from the stored cursor, which a dictation that changed since the last batch has moved back. */
  backfillAnalyticsHistoryBatch({ throughId, limit }: { throughId: number; limit?: number }): BackfillBatch {
    const size = clamp(Math.trunc(limit || BATCH_SIZE.usual), 1, BATCH_SIZE.most);
    return this.#store.operation('Error backfilling analytics history', () => {
      const afterId = this.#readCursor();
      const clearMark = readClearMark(this.#store);
      const rows = this.#uncounted({ afterId, throughId, clearMark, size });
      const inserted = rows.filter((row) => this.#count(row, clearMark)).length;
      const lastOfFullBatch = rows[size - 1];
      const nextCursor = lastOfFullBatch?.id ?? Math.max(afterId, throughId);
      this.#store
        .sql('UPDATE analytics_history_backfill_state SET scanned_through_transcription_id = ?')
        .run(nextCursor);
      return {
        complete: !lastOfFullBatch,
        nextCursor,
        scanned: rows.length,
        inserted,
        skipped: rows.length - inserted,
      };
    });
  }

  #readCursor(): number {
    this.#store
      .sql(`
        INSERT INTO analytics_history_backfill_state (id, version) VALUES (1, ${ANALYTICS_HISTORY_BACKFILL_VERSION})
        ON CONFLICT (id) DO UPDATE SET version = excluded.version, scanned_through_transcription_id = 0
        WHERE version <> excluded.version`)
      .run();
    const cursor = this.#store.sql<number>(
      'SELECT scanned_through_transcription_id FROM analytics_history_backfill_state',
    );
    return cursor.pluck().get() ?? 0;
  }

  /** After a clear, only a time with a zone proves that a dictation is newer than it. */
  #uncounted(range: {
    afterId: number;
    throughId: number;
    clearMark: string | null;
    size: number;
  }): HistoryRow[] {
    return this.#store
      .sql<HistoryRow>(`
        SELECT * FROM transcriptions
        WHERE id > @afterId AND id <= @throughId AND deleted_at IS NULL AND status = 'completed'
          AND COALESCE(NULLIF(trim(raw_text), ''), trim(text)) <> ''
          AND NOT EXISTS (SELECT 1 FROM analytics_events WHERE event_id = trim(client_transcription_id))
          AND (@clearMark IS NULL OR julianday(timestamp) > julianday(@clearMark)
            AND (trim(timestamp) LIKE '%Z' OR substr(trim(timestamp), -6, 1) IN ('+', '-')))
        ORDER BY id LIMIT @size`)
      .all(range);
  }

  /** A date is never guessed: that would put an old dictation on today, and make a streak of it. */
  #count(row: HistoryRow, clearMark: string | null): boolean {
    const words = countSpokenWords(row.raw_text?.trim() || row.text);
    const createdAt = parseDbTimestamp(row.created_at);
    // A time without a zone can be that of the row's arrival from elsewhere
    const spokenAt = (hasExplicitTimeZone(row.timestamp) && parseDbTimestamp(row.timestamp)) || createdAt;
    if (words === 0 || !spokenAt || (clearMark && spokenAt.toISOString() <= clearMark)) return false;
    const { changes } = this.#store
      .sql(`
        INSERT INTO analytics_events (
          event_id, occurred_at, local_date, word_count, spoken_duration_ms, mode, provider, model, created_at,
          counter_version)
        VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ${ANALYTICS_HISTORICAL_COUNTER_VERSION}) ON CONFLICT DO NOTHING`)
      .run(
        row.client_transcription_id?.trim() || this.#giveClientId(row.id),
        spokenAt.toISOString(),
        localDateKey(spokenAt),
        words,
        (row.audio_duration_ms ?? 0) > 0 ? row.audio_duration_ms : null,
        inferHistoricalAnalyticsMode(row.provider),
        row.provider || null,
        row.model || null,
        toSqliteTime(createdAt ?? spokenAt),
      );
    return changes > 0;
  }

  #giveClientId(id: number): string {
    const clientId = randomUUID();
    this.#store.sql('UPDATE transcriptions SET client_transcription_id = ? WHERE id = ?').run(clientId, id);
    return clientId;
  }
}
