import { useCallback, useLayoutEffect, useState } from 'react';
import { NewestRequest } from '../../shared/async/newestRequest.ts';
import type { InsightsRange } from '../../shared/bridge/home.ts';
import { bridge } from '../bridge/index.ts';

const NOTE_QUIET_MS = 800;

/** Loads now and whenever the counters change: one load at a time, and one more for all that came meanwhile. */
export function subscribeAnalyticsRefresh(load: () => Promise<void>): () => void {
  let [isRunning, isWanted] = [false, false];
  async function run(): Promise<void> {
    isWanted = true;
    if (isRunning) return;
    isRunning = true;
    while (isWanted) {
      isWanted = false;
      await load().catch((error) => console.error('Refreshing analytics failed:', error));
    }
    isRunning = false;
  }
  const unsubscribe = bridge.onAnalyticsChanged(run);
  void run();
  return () => {
    isWanted = false;
    unsubscribe();
  };
}

/** After a failure the last digest stays. */
function useDigest<Digest>(ask: () => Promise<Digest>, failureLine: string) {
  const [requests] = useState(() => new NewestRequest());
  const [state, setState] = useState<{ digest: Digest | null; failed: boolean }>({
    digest: null,
    failed: false,
  });
  const reload = useCallback(async () => {
    const isNewest = requests.begin();
    try {
      const digest = await ask();
      if (isNewest()) setState({ digest, failed: false });
    } catch (error) {
      console.error(failureLine, error);
      if (isNewest()) setState(({ digest }) => ({ digest, failed: true }));
    }
  }, [ask, failureLine, requests]);
  // Asked before the page is painted, not after: the answer comes meanwhile
  useLayoutEffect(() => subscribeAnalyticsRefresh(reload), [reload]);
  return { ...state, reload };
}

export function useHomeDigest(weekStartsOn: number, notesLimit: number, dayKey: string) {
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new day has another answer to the same question
  const ask = useCallback(
    () => bridge.getHomeDigest({ weekStartsOn, notesLimit }),
    [weekStartsOn, notesLimit, dayKey],
  );
  const { digest, failed, reload } = useDigest(ask, 'Reading the home digest failed:');
  useLayoutEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    const reloadSoon = () => {
      clearTimeout(timer);
      timer = setTimeout(reload, NOTE_QUIET_MS);
    };
    const stops = [
      bridge.onNoteAdded(reloadSoon),
      bridge.onManyNotesAdded(reloadSoon),
      bridge.onNoteUpdated(reloadSoon),
      bridge.onNoteDeleted(reloadSoon),
      bridge.onGcalEventsSynced(reloadSoon),
      bridge.onMcalEventsSynced(reloadSoon),
      bridge.onAcalEventsSynced(reloadSoon),
      // A dictation is counted before it has its row, and its counter outlives the row
      bridge.onTranscriptionAdded(reloadSoon),
      bridge.onTranscriptionDeleted(reloadSoon),
    ];
    return () => {
      clearTimeout(timer);
      for (const stop of stops) stop();
    };
  }, [reload]);
  return { digest, isLoading: !digest && !failed };
}

/** When a load fails, the figures of another range must not stand under this one's title. */
export function useInsightsDigest(range: InsightsRange, weekStartsOn: number) {
  const ask = useCallback(() => bridge.getInsightsDigest({ range, weekStartsOn }), [range, weekStartsOn]);
  const { digest, failed, reload } = useDigest(ask, 'Reading Insights failed:');
  return { digest: failed && digest?.range !== range ? null : digest, failed, reload };
}
