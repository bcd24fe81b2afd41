import type { AnalyticsEventInput, AnalyticsSummary } from '../../../shared/bridge/home.ts';
import { type AnalyticsDay, summarizeAnalyticsDays } from '../../../shared/insights/analyticsSummary.ts';
import type { Store } from '../store.ts';

/** A dictation of one day. Its counter outlives it, and then has neither id nor text. */
interface CountedDictation {
  id: number | null;
  at: string;
  words: number;
  text: string | null;
}

/** The dictations that began in one quarter of an hour. */
interface DictationQuarter extends Omit<AnalyticsDay, 'date'> {
  /** Epoch milliseconds. */
  start: number;
}

/** Higher than that of a counter rebuilt from the history, which a live one replaces. */
const ANALYTICS_COUNTER_VERSION = 2;

const TOTALS = `
  SUM(word_count) AS words, COUNT(*) AS dictations,
  SUM(iif(spoken_duration_ms > 0, spoken_duration_ms, 0)) AS spokenDurationMs,
  SUM(iif(spoken_duration_ms > 0, word_count, 0)) AS coveredWords`;

/** When the history was last cleared. Nothing that was spoken until then is ever counted again. */
export const readClearMark = (store: Store): string | null =>
  store.sql<string>('SELECT cleared_through FROM analytics_device_clear_state').pluck().get() ?? null;

/** One row for each counted dictation. They never leave this machine. */
export class Counters {
  readonly #store: Store;

  constructor(store: Store) {
    this.#store = store;
  }

  recordAnalyticsEvent(event: AnalyticsEventInput): { success: true; eventId?: string; ignored?: true } {
    return this.#store.operation('Error recording analytics event', () => {
      const { eventId, wordCount, occurredAt, localDate, spokenDurationMs } = event;
      const clearMark = readClearMark(this.#store);
      if (wordCount === 0 || (clearMark && occurredAt <= clearMark)) return { success: true, ignored: true };
      this.#store
        .sql(`
          INSERT INTO analytics_events (
            event_id, occurred_at, local_date, word_count, spoken_duration_ms, mode, provider, model, counter_version)
          VALUES (
            @eventId, @occurredAt, @localDate, @wordCount, @spokenMs, @mode, @provider, @model,
            ${ANALYTICS_COUNTER_VERSION})
          ON CONFLICT (event_id) DO UPDATE SET
            occurred_at = excluded.occurred_at, local_date = excluded.local_date, word_count = excluded.word_count,
            mode = excluded.mode, counter_version = excluded.counter_version,
            spoken_duration_ms = COALESCE(excluded.spoken_duration_ms, spoken_duration_ms),
            provider = COALESCE(excluded.provider, provider), model = COALESCE(excluded.model, model)
          WHERE deleted_at IS NULL`)
        .run({
          eventId,
          occurredAt,
          localDate,
          wordCount,
          spokenMs: typeof spokenDurationMs === 'number' && spokenDurationMs > 0 ? spokenDurationMs : null,
          mode: event.mode ?? 'unknown',
          provider: event.provider ?? null,
          model: event.model ?? null,
        });
      return { success: true, eventId };
    });
  }

  getAnalyticsSummary(): AnalyticsSummary {
    return this.#store.operation('Error reading analytics summary', () =>
      summarizeAnalyticsDays(this.getDays()),
    );
  }

  /** Those with dictations, between two date keys, both included. */
  getDays(first = '0', last = '9999'): AnalyticsDay[] {
    return this.#store
      .sql<AnalyticsDay>(`
        SELECT local_date AS date, ${TOTALS} FROM analytics_events
        WHERE deleted_at IS NULL AND local_date BETWEEN ? AND ? GROUP BY local_date`)
      .all(first, last);
  }

  /** Every time zone begins its hours on a quarter of an hour, so none of these straddles a local hour or day. */
  getQuarterHours(from: Date, through: Date): DictationQuarter[] {
    return this.#store
      .sql<DictationQuarter>(`
        SELECT unixepoch(occurred_at) / 900 * 900000 AS start, ${TOTALS} FROM analytics_events
        WHERE deleted_at IS NULL AND occurred_at BETWEEN ? AND ? GROUP BY start HAVING start IS NOT NULL`)
      .all(from.toISOString(), through.toISOString());
  }

  /** Oldest first, each with the start of its text. */
  getDictationsOf(date: string, textLength: number): CountedDictation[] {
    return this.#store
      .sql<CountedDictation>(`
        SELECT dictation.id, occurred_at AS at, word_count AS words, substr(dictation.text, 1, ?) AS text
        FROM analytics_events counter LEFT JOIN transcriptions dictation
          ON dictation.client_transcription_id = counter.event_id AND dictation.deleted_at IS NULL
        WHERE counter.deleted_at IS NULL AND local_date = ? ORDER BY +occurred_at`)
      .all(textLength, date);
  }
}
