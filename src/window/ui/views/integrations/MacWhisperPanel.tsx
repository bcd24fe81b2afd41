/*
 * Offers the MacWhisper import as a row and owns the dialog that carries it out. Both are fed by
 * the one `useMacWhisperImport` state, so the row keeps showing progress while the dialog is
 * closed. The row is never marked as connected and thus always shows its action.
 */
import { useState } from 'react';
import { useMacWhisperImport } from '../../../macWhisper/useMacWhisperImport.ts';
import { useVoiceDirectorySummary } from '../../../voices/useVoiceDirectorySummary.ts';
import { Button } from '../../kit/controls/index.ts';
import { DownloadTrayIcon } from '../../kit/icons/index.ts';
import { Spinner } from '../../kit/page/index.ts';
import { VoicesSummaryRow } from '../voices/VoicesPrompt.tsx';
import { IntegrationRow } from './IntegrationRow.tsx';
import { MacWhisperDialog } from './MacWhisperDialog.tsx';
import { QueueProgress, useImportTexts } from './macWhisperParts.tsx';
import { MacWhisperMark } from './marks.tsx';

export function MacWhisperPanel() {
  const { t, trouble, importStep, queueStep } = useImportTexts();
  const importing = useMacWhisperImport();
  const { library, progress, queue, lastResult } = importing;
  const [isOpen, setOpen] = useState(false);
  // Neither an import nor the passes after it are under way.
  const isAtRest = !progress && !queue;
  // The summary is asked for only once everything has settled and the last import brought in at
  // least one meeting; with `imported` at 0 or no result the flag is false.
  const voices = useVoiceDirectorySummary(isAtRest && Boolean(lastResult?.imported));
  // Stays below the hooks, which have to run on every render in the same order.
  if (!library) return null;

  // A running import goes before the queue. In its other phases the queue's step is used if there
  // is one; without it the row falls back to the number of meetings found.
  const work = progress?.phase === 'importing' ? importStep(progress) : queue && queueStep(queue);
  // Opens first and loads afterwards, so the dialog appears at once with its loading state. The
  // promise is deliberately not awaited.
  const open = () => {
    setOpen(true);
    void importing.loadPreview();
  };
  return (
    <>
      <IntegrationRow
        icon={<MacWhisperMark />}
        title={t('integrations.macWhisper.title')}
        description={t('integrations.macWhisper.description')}
        meta={
          trouble(library) ??
          work?.text ??
          t('integrations.macWhisper.found', { count: library.counts?.meetings ?? 0 })
        }
        action={
          !trouble(library) && (
            <Button size="sm" variant="outline" onClick={open}>
              {progress ? <Spinner /> : <DownloadTrayIcon size={13} />}
              {t('integrations.macWhisper.import')}
            </Button>
          )
        }
        details={
          queue && !isOpen ? (
            <QueueProgress queue={queue} />
          ) : (
            isAtRest && voices && <VoicesSummaryRow summary={voices} />
          )
        }
      />
      <MacWhisperDialog open={isOpen} onOpenChange={setOpen} importing={importing} />
    </>
  );
}
