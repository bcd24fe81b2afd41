/*
 * Lists the engines whose model can be downloaded, each with its size and either a download button
 * or the running percentage. It holds no state: progress and errors are looked up in `downloads`
 * by model, and a click is passed up through onDownload.
 */
import { useTranslation } from 'react-i18next';
import type { ReprocessEngine } from '../../../../shared/bridge/postMeetingRecords.ts';
import { downloadableReprocessEngines, reprocessEngineLabel } from '../../../meetings/reprocess/index.ts';
import { explainFailure } from '../../../settings/models/downloadFailure.ts';
import { formatDecimalSize } from '../../../settings/models/modelSizes.ts';
import { type QwenAsrDownloads, runningPercent } from '../../../settings/models/useQwenAsrDownloads.ts';
import { Button } from '../../kit/controls/index.ts';

interface ReprocessDownloadRowsProps {
  engines: readonly ReprocessEngine[];
  downloads: QwenAsrDownloads;
  onDownload(model: string): unknown;
}

/**
 * Returns a bare array of rows, so with nothing to download it takes no place in the form.
 */
export function ReprocessDownloadRows({ engines, downloads, onDownload }: ReprocessDownloadRowsProps) {
  const { t } = useTranslation();
  return downloadableReprocessEngines(engines).map(({ id, model, downloadBytes }) => {
    // Null means that no download runs. The test below is against null because 0 percent is a
    // running download and must not bring the button back.
    const progress = runningPercent(downloads, model);
    // A model without an entry has no error. After a failure the message and the button can stand
    // side by side, so the download can be tried again.
    const error = downloads[model]?.error;
    return (
      <div
        key={id}
        className="flex min-h-7 flex-wrap items-center justify-between gap-x-3 text-muted-foreground text-xs"
      >
        <bdi>
          {reprocessEngineLabel(id, engines)} · {formatDecimalSize(downloadBytes ?? 0)}
        </bdi>
        {error !== undefined && (
          <span role="alert" className="text-destructive">
            {explainFailure({ error }).description}
          </span>
        )}
        {progress === null ? (
          <Button
            type="button"
            variant="ghost"
            size="sm"
            className="-me-2.5 h-7"
            onClick={() => onDownload(model)}
          >
            {t('common.download')}
          </Button>
        ) : (
          <span className="tabular-nums">{t('onboarding.rehaul.local.downloading', { progress })}</span>
        )}
      </div>
    );
  });
}
