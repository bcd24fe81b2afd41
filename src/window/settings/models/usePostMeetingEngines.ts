import type { ReprocessEngine } from '../../../shared/bridge/postMeetingRecords.ts';
import { useSettingsStore } from '../index.ts';
import { isEngineDownloadable } from '../jobs/postMeetingEngines.ts';
import { readLocalEngines, useLocalEngines } from './localEngines.ts';
import { runningPercent, useQwenAsrDownloads } from './useQwenAsrDownloads.ts';

/** What can transcribe a meeting again on this computer, and the downloads of what is still missing. */
export function usePostMeetingEngines() {
  const { setPostMeetingEngineId } = useSettingsStore();
  const downloading = useQwenAsrDownloads(readLocalEngines);
  /** An engine is stored before its download has ended: meetings use the default one until then. */
  function choose(engine: ReprocessEngine): void {
    if (isEngineDownloadable(engine) && runningPercent(downloading.downloads, engine.model) === null)
      void downloading.startDownload(engine.model);
    setPostMeetingEngineId(engine.id);
  }
  return { ...useLocalEngines(), ...downloading, choose };
}
