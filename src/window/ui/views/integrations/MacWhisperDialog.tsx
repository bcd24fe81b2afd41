/*
 * Shows a MacWhisper import from preview to result in one dialog. The state comes in through
 * `importing`, and exactly one body is drawn from it: `Running` while there is progress, else
 * `Result` if an import has ended, else `Preview`. The footer follows the same state, offering
 * stop or close, and start only for a usable preview. Nothing about the import is stored here, so
 * the dialog can be closed and opened again without losing its place.
 */
import type {
  MacWhisperImportProgress,
  MacWhisperImportResult,
  MacWhisperScanResult,
} from '../../../../shared/bridge/importRecords.ts';
import type { MacWhisperImport } from '../../../macWhisper/useMacWhisperImport.ts';
import { Button } from '../../kit/controls/index.ts';
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '../../kit/dialogs/index.ts';
import { onFirstClick } from '../../kit/onFirstClick.ts';
import { Spinner } from '../../kit/page/index.ts';
import { WarningText } from '../../kit/texts/index.ts';
import { ImportItemList, QueueProgress, StepProgress, useImportTexts } from './macWhisperParts.tsx';

/**
 * Progress of a running import, with the title of the current item when there is one.
 */
function Running({ progress }: { progress: MacWhisperImportProgress }) {
  const { t, importStep } = useImportTexts();
  // `current` is read only in the importing phase. In another phase, or for an item without a
  // title, this is falsy and the line is left out.
  const title = progress.phase === 'importing' && progress.current?.title;
  return (
    <>
      <StepProgress {...importStep(progress)} />
      {title && <p className="truncate">{t('integrations.macWhisper.progress.current', { title })}</p>}
    </>
  );
}

/**
 * Returns a translation key, not a text. Cancellation is tested first, so an import that was
 * stopped is reported as cancelled whatever `success` says.
 */
function headingOf({ cancelled, success }: MacWhisperImportResult): string {
  if (cancelled) return 'integrations.macWhisper.result.cancelled';
  return success ? 'integrations.macWhisper.result.done' : 'integrations.macWhisper.result.failed';
}

/**
 * Sums up an ended import. `imported` is already a number while `skipped` and `failed` are lists,
 * hence the lengths. The queue is shown here too, because passes over meetings can still be
 * running after the import itself has ended.
 */
function Result({ result, queue }: { result: MacWhisperImportResult; queue: MacWhisperImport['queue'] }) {
  const { t, number } = useImportTexts();
  const { imported, skipped, failed } = result;
  return (
    <>
      <div role="status">
        <h3 className="font-medium text-sm">{t(headingOf(result))}</h3>
        <p className="text-muted-foreground">
          {t('integrations.macWhisper.result.summary', {
            imported: number(imported),
            skipped: number(skipped.length),
            failed: number(failed.length),
          })}
        </p>
      </div>
      <ImportItemList title={t('integrations.macWhisper.result.failedList')} items={failed} />
      <ImportItemList title={t('integrations.macWhisper.result.skippedList')} items={skipped} />
      {queue && <QueueProgress queue={queue} />}
      {imported > 0 && <p className="kit-note">{t('integrations.macWhisper.result.background')}</p>}
    </>
  );
}

/**
 * Has three outcomes: a spinner while `preview` is null, a warning when the scan reports trouble,
 * and otherwise the counts with the list of items left out. Missing counts are treated like zero
 * to import and bring up the note that there is nothing to do.
 */
function Preview({ preview }: { preview: MacWhisperScanResult | null }) {
  const { t, trouble, previewRows } = useImportTexts();
  if (!preview) {
    return (
      <p role="status" className="flex items-center gap-2 py-4 text-muted-foreground">
        <Spinner />
        {t('integrations.macWhisper.preview.loading')}
      </p>
    );
  }
  // Must come before the rows below, which are meant for a scan without trouble. The same test
  // keeps the start button away in `MacWhisperDialog`.
  if (trouble(preview)) return <WarningText>{trouble(preview)}</WarningText>;
  return (
    <>
      <dl className="divide-y divide-border-subtle rounded-lg border border-border">
        {previewRows(preview).map(({ label, value }) => (
          <div key={label} className="flex justify-between gap-4 px-3 py-1.5 last:font-medium">
            <dt className="text-muted-foreground">{label}</dt>
            <dd className="tabular-nums">{value}</dd>
          </div>
        ))}
      </dl>
      <ImportItemList title={t('integrations.macWhisper.preview.leftOut')} items={preview.skipped} />
      <p className="kit-note">
        {t('integrations.macWhisper.preview.pipeline')}
        {t('common.sentenceGap')}
        {t('integrations.macWhisper.preview.calendar')}
      </p>
      {!preview.counts?.toImport && <p>{t('integrations.macWhisper.preview.nothing')}</p>}
    </>
  );
}

interface MacWhisperDialogProps {
  open: boolean;
  onOpenChange(open: boolean): void;
  /**
   * Owned by the caller, which also loads the preview; the dialog only reads it and calls `start`
   * and `stop`.
   */
  importing: MacWhisperImport;
}

/** Closing it never stops an import. */
export function MacWhisperDialog({ open, onOpenChange, importing }: MacWhisperDialogProps) {
  const { t, trouble } = useImportTexts();
  const { progress, lastResult, preview, queue } = importing;
  // True only before an import: neither running nor ended. As `lastResult` makes it false, an old
  // result takes the place of the preview for as long as it is kept.
  const isAhead = !progress && !lastResult;
  // Includes `preview` itself so that the type checker knows it is not null where `canStart`
  // guards the start button. A preview with nothing to import still passes; the button is then
  // shown but disabled.
  const canStart = isAhead && preview && !trouble(preview);
  // The description is rendered only when `canStart` holds, and `aria-describedby` is set to
  // undefined in the opposite case, so the two conditions must stay in step. The first footer
  // button changes from stop to close in the same place when progress ends. `onFirstClick`
  // therefore drops the second click of a double click, which could otherwise stop the import and
  // close the dialog in one go.
  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      <DialogContent className="max-w-120" {...(!canStart && { 'aria-describedby': undefined })}>
        <DialogHeader>
          <DialogTitle>{t('integrations.macWhisper.preview.title')}</DialogTitle>
          {canStart && <DialogDescription>{t('integrations.macWhisper.preview.linked')}</DialogDescription>}
        </DialogHeader>
        <div className="grid grid-cols-1 gap-3 text-[13px]/[19px]">
          {progress ? (
            <Running progress={progress} />
          ) : (
            lastResult && <Result result={lastResult} queue={queue} />
          )}
          {isAhead && <Preview preview={preview} />}
        </div>
        <DialogFooter>
          <Button
            variant="outline"
            onClick={onFirstClick(progress ? importing.stop : () => onOpenChange(false))}
          >
            {t(progress ? 'integrations.macWhisper.stop' : 'common.close')}
          </Button>
          {canStart && (
            <Button disabled={!preview.counts?.toImport} onClick={importing.start}>
              {t('integrations.macWhisper.preview.start')}
            </Button>
          )}
        </DialogFooter>
      </DialogContent>
    </Dialog>
  );
}
