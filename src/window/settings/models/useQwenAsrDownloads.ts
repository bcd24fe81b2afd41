import { useCallback, useEffect, useEffectEvent, useState } from 'react';
import type { QwenAsrDownloadProgress } from '../../../shared/bridge/postMeetingRecords.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import { bridge } from '../../bridge/index.ts';

interface QwenAsrDownload {
  percentage: number;
  /** Absent while all goes well; a failure may have an empty text. */
  error?: string;
}

export type QwenAsrDownloads = Readonly<Record<string, QwenAsrDownload>>;

export function applyQwenAsrProgress(
  downloads: QwenAsrDownloads,
  { model, type, percentage, error = '' }: Omit<QwenAsrDownloadProgress, 'sequence'>,
): QwenAsrDownloads {
  const { [model]: _, ...others } = downloads;
  if (type === 'complete') return others;
  return { ...others, [model]: type === 'error' ? { percentage, error } : { percentage } };
}

/** The whole percentage of a download that runs. One that failed counts as none, so that it can be tried again. */
export function runningPercent(downloads: QwenAsrDownloads, model: string): number | null {
  const download = downloads[model];
  return download && download.error === undefined ? Math.round(download.percentage) : null;
}

export function useQwenAsrDownloads(onComplete: () => unknown) {
  const [downloads, setDownloads] = useState<QwenAsrDownloads>({});
  const complete = useEffectEvent(onComplete);

  useEffect(
    () =>
      bridge.onQwenAsrDownloadProgress((progress) => {
        setDownloads((known) => applyQwenAsrProgress(known, progress));
        if (progress.type === 'complete') complete();
      }),
    [],
  );

  /** Answers whether the service took it on. */
  const startDownload = useCallback(async (model: string): Promise<boolean> => {
    const show = (type: 'progress' | 'error', error?: string) =>
      setDownloads((known) => applyQwenAsrProgress(known, { model, type, percentage: 0, error }));
    show('progress');
    try {
      const { success, error } = await bridge.downloadQwenAsrModel(model);
      if (!success) show('error', error);
      return success;
    } catch (error) {
      show('error', messageOf(error));
      return false;
    }
  }, []);

  return { downloads, startDownload };
}
