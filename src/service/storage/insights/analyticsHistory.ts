import type { Store } from '../store.ts';

/** Which rules the counters were rebuilt by. A higher one has the whole history counted again. */
const ANALYTICS_HISTORY_BACKFILL_VERSION = 1;

/** Makes the rebuild of the counters pass a dictation again that changed since. Part of the caller's operation. */
export function invalidateAnalyticsHistoryFromTranscription(store: Store, id: number): void {
  store
    .sql(`
      INSERT INTO analytics_history_backfill_state (id, version) VALUES (1, @version)
      ON CONFLICT (id) DO UPDATE SET version = @version, scanned_through_transcription_id =
        CASE version WHEN @version THEN MIN(scanned_through_transcription_id, @resumeAfter) ELSE 0 END`)
    .run({ version: ANALYTICS_HISTORY_BACKFILL_VERSION, resumeAfter: Math.max(0, Math.trunc(id) - 1) });
}
