import { useEffect, useMemo, useRef, useSyncExternalStore } from 'react';
import type { DownloadProgress } from '../../../shared/bridge/localSpeechRecords.ts';
import { useToast } from '../../ui/kit/toasts/index.ts';
import { formatETA } from './formatETA.ts';
import { type DownloadsView, ModelDownloads } from './modelDownloads.ts';
import type { ModelType } from './modelKinds.ts';

interface ModelDownloadOptions extends Omit<DownloadsView, 'toast'> {
  modelType: ModelType;
}

/** Downloads, cancels and deletes local models of one kind, and shows what runs. Works in the control panel. */
export function useModelDownload({ modelType, ...view }: ModelDownloadOptions) {
  const { toast } = useToast();
  const latest = useRef<DownloadsView>({ ...view, toast });
  latest.current = { ...view, toast };
  const models = useMemo(() => new ModelDownloads(modelType, () => latest.current), [modelType]);
  useEffect(() => models.follow(), [models]);

  const { downloads, errors, cancelling } = useSyncExternalStore(models.subscribe, models.getState);
  const first = downloads.values().next().value;
  const downloadProgress: DownloadProgress = {
    percentage: first?.progress ?? 0,
    downloadedBytes: first?.downloadedBytes ?? 0,
    totalBytes: first?.totalBytes ?? 0,
  };
  return {
    downloads,
    downloadErrors: errors,
    /** The first of `downloads`, which the next four are about too. */
    downloadingModel: first?.modelId ?? null,
    downloadProgress,
    isDownloading: first !== undefined,
    isInstalling: first?.phase === 'installing',
    isCancelling: first !== undefined && cancelling.has(first.modelId),
    /** The newest. */
    downloadError: [...errors.values()].at(-1) ?? null,
    isDownloadingModel: (modelId: string) => downloads.has(modelId),
    isCancellingModel: (modelId: string) => cancelling.has(modelId),
    ...useMemo(
      () => ({
        downloadModel: models.download.bind(models),
        deleteModel: models.remove.bind(models),
        cancelDownload: models.cancel.bind(models),
      }),
      [models],
    ),
    formatETA,
  };
}
