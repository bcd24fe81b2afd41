/*
 * Fetches the totals of the voice directory for a component, and keeps the last ones when an
 * answer is unsuccessful or `enabled` turns false.
 */
import { useEffect, useState } from 'react';
import type { VoiceDirectoryTotals } from '../../shared/bridge/speakerRecords.ts';
import { bridge } from '../bridge/index.ts';
import { inBackground } from '../inBackground.ts';

/** Asks once each time it is enabled. Null until the service has answered. */
export function useVoiceDirectorySummary(enabled = true): VoiceDirectoryTotals | null {
  const [summary, setSummary] = useState<VoiceDirectoryTotals | null>(null);
  useEffect(() => {
    if (!enabled) return;
    // An answer that comes after the cleanup, on unmount or when `enabled` changes, must not reach
    // the state.
    let isWanted = true;
    const asking = bridge
      .voiceDirectorySummary()
      .then((answer) => isWanted && answer.success && setSummary(answer.summary));
    inBackground(asking, 'Failed to count the voices', 'speakers');
    return () => {
      isWanted = false;
    };
  }, [enabled]);
  return summary;
}
