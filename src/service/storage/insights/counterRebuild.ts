import { setImmediate as nextTurn } from 'node:timers/promises';
import { singleFlight } from '../../../shared/async/singleFlight.ts';
import type { Logger } from '../../../shared/logger.ts';
import type { Push } from '../../core/hub/hub.ts';
import type { AnalyticsHistory } from './analyticsHistory.ts';

interface RebuildNeeds {
  history: Pick<AnalyticsHistory, 'getAnalyticsHistoryBackfillState' | 'backfillAnalyticsHistoryBatch'>;
  /** False too while the user's choice is not known: a default is no consent to being counted. */
  isHistoryKept(): boolean;
  push: Push;
  logger: Logger;
}

async function rebuildCounters({ history, isHistoryKept, push, logger }: RebuildNeeds): Promise<void> {
  if (!isHistoryKept()) return;
  const { scannedThroughId, targetId } = history.getAnalyticsHistoryBackfillState();
  const totals = { inserted: 0, skipped: 0, scanned: 0 };
  let isComplete = scannedThroughId >= targetId;
  while (!isComplete && isHistoryKept()) {
    const batch = history.backfillAnalyticsHistoryBatch({ throughId: targetId });
    for (const count of ['inserted', 'skipped', 'scanned'] as const) totals[count] += batch[count];
    isComplete = batch.complete;
    if (!isComplete) await nextTurn();
  }
  if (totals.inserted > 0) push.broadcastToWindows('onAnalyticsChanged');
  if (totals.scanned === 0) return;
  const ending = isComplete ? 'complete' : 'stopped: local history was turned off mid-scan';
  logger.info(`Analytics history backfill ${ending}`, totals, 'analytics');
}

/** One pass at a time for all who wait for it. It never fails them: they read what has been counted. */
export const createCounterRebuild = (needs: RebuildNeeds): (() => Promise<void>) =>
  singleFlight(() =>
    rebuildCounters(needs).catch((error) =>
      needs.logger.error('Analytics history backfill failed', error, 'analytics'),
    ),
  );
