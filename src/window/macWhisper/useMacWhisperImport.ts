import { useEffect, useState } from 'react';
import { createStore, useStore } from 'zustand';
import { NewestRequest } from '../../shared/async/newestRequest.ts';
import type {
  MacWhisperImportProgress,
  MacWhisperImportResult,
  MacWhisperScanResult,
} from '../../shared/bridge/importRecords.ts';
import type { ReprocessQueueStatus } from '../../shared/bridge/postMeetingRecords.ts';
import { bridge } from '../bridge/index.ts';
import { inBackground } from '../inBackground.ts';

interface ImportState {
  /** What a quick look found. */
  library: MacWhisperScanResult | null;
  /** What an import would do. Null while that is being found out. */
  preview: MacWhisperScanResult | null;
  /** Null while no import runs. */
  progress: MacWhisperImportProgress | null;
  lastResult: MacWhisperImportResult | null;
  /** Null while the passes after meetings have nothing to do. */
  queue: ReprocessQueueStatus | null;
}

const FAILED: MacWhisperImportResult = {
  success: false,
  reason: 'failed',
  imported: 0,
  skipped: [],
  failed: [],
};
const UNREADABLE: MacWhisperScanResult = { installed: true, error: 'unreadable' };

const isRunning = ({ phase }: MacWhisperImportProgress) => !['done', 'cancelled', 'failed'].includes(phase);

function createImportFollower() {
  const store = createStore<ImportState>(() => ({
    library: null,
    preview: null,
    progress: null,
    lastResult: null,
    queue: null,
  }));
  const { setState, getState } = store;
  const news = new NewestRequest();

  /** An import that began before the page was opened is picked up here, unless a push has told more since. */
  async function look(): Promise<void> {
    const isNewest = news.begin();
    const library = await bridge.macWhisperScan({ detail: false });
    const { importing, lastResult } = library;
    setState({ library });
    if (!isNewest()) return;
    if (importing && isRunning(importing)) setState({ progress: importing });
    if (lastResult) setState({ lastResult });
  }
  const lookAgain = () => inBackground(look(), 'Failed to read the MacWhisper library', 'import');

  function takeProgress(progress: MacWhisperImportProgress): void {
    news.begin();
    if (isRunning(progress)) setState({ progress });
    else {
      setState({ progress: null, lastResult: progress.result ?? getState().lastResult });
      lookAgain();
    }
  }

  const takeQueue = (queue: ReprocessQueueStatus) =>
    setState({ queue: queue.current || queue.queued > 0 ? queue : null });

  return {
    store,
    follow(): () => void {
      lookAgain();
      inBackground(
        bridge.getReprocessQueueStatus().then(takeQueue),
        'Failed to read the queue of passes',
        'import',
      );
      const stops = [
        bridge.onMacWhisperImportProgress(takeProgress),
        bridge.onReprocessQueueStatus(takeQueue),
      ];
      return () => {
        for (const stop of stops) stop();
      };
    },
    async loadPreview(): Promise<void> {
      if (getState().progress) return;
      news.begin();
      setState({ lastResult: null, preview: null });
      setState({ preview: await bridge.macWhisperScan({ detail: true }).catch(() => UNREADABLE) });
    },
    /** The answer ends the progress too: an import that finds no library sends no last push. */
    async start(): Promise<void> {
      takeProgress({ phase: 'scanning' });
      setState({ lastResult: null });
      setState({ lastResult: await bridge.macWhisperImport().catch(() => FAILED), progress: null });
    },
    stop: () => inBackground(bridge.macWhisperImportCancel(), 'Failed to stop the import', 'import'),
  };
}

export type MacWhisperImport = ReturnType<typeof useMacWhisperImport>;

/** The import runs in the service, and goes on when the page is left. */
export function useMacWhisperImport() {
  const [{ store, follow, ...commands }] = useState(createImportFollower);
  useEffect(() => follow(), [follow]);
  return { ...useStore(store), ...commands };
}
