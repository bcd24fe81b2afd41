import { useCallback, useEffect, useState } from 'react';
import type { DiarizationEngine, ReprocessEngine } from '../../../shared/bridge/postMeetingRecords.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import { bridge } from '../../bridge/index.ts';
import { logger } from '../../logger.ts';
import { LOCAL_MODELS_CHANGED_EVENT } from './modelDownloads.ts';
import { useQwenAsrDownloads } from './useQwenAsrDownloads.ts';

interface EngineLists {
  /** Null until they were first read. */
  engines: readonly ReprocessEngine[] | null;
  diarizers: readonly DiarizationEngine[];
  loadFailed: boolean;
}

/** What can transcribe a meeting again on this computer, and the downloads of what is still missing. */
export function usePostMeetingEngines(enabled = true) {
  const [lists, setLists] = useState<EngineLists>({ engines: null, diarizers: [], loadFailed: false });

  const reload = useCallback(async () => {
    if (!enabled) return;
    try {
      const [engines, diarizers] = await Promise.all([
        bridge.listReprocessEngines(),
        bridge.listDiarizationEngines(),
      ]);
      if (!Array.isArray(engines)) throw new Error('The service lists no engines');
      setLists({ engines, diarizers: Array.isArray(diarizers) ? diarizers : [], loadFailed: false });
    } catch (error) {
      void logger.warn(
        'The post-meeting engines could not be listed',
        { error: messageOf(error) },
        'settings',
      );
      setLists((known) => ({ ...known, loadFailed: true }));
    }
  }, [enabled]);

  useEffect(() => {
    void reload();
    // The speech models are engines too.
    window.addEventListener(LOCAL_MODELS_CHANGED_EVENT, reload);
    return () => window.removeEventListener(LOCAL_MODELS_CHANGED_EVENT, reload);
  }, [reload]);

  return { ...lists, reload, ...useQwenAsrDownloads(reload) };
}
