/*
 * Wraps the form for processing a recording again in a dialog and decides what stands in it. The
 * body asks useReprocessRequest for the note's options and shows a spinner, a failure message or
 * the form, depending on what comes back. The same hook supplies the downloads and the submit
 * function that are passed down to the form.
 */
import { useTranslation } from 'react-i18next';
import { useReprocessRequest } from '../../../meetings/reprocess/useReprocessRequest.ts';
import { Button } from '../../kit/controls/index.ts';
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '../../kit/dialogs/index.ts';
import { Spinner } from '../../kit/page/index.ts';
import { ReprocessDownloadRows } from './ReprocessDownloadRows.tsx';
import { ReprocessForm } from './ReprocessForm.tsx';

interface ReprocessDialogProps {
  open: boolean;
  onOpenChange(open: boolean): void;
  noteId: number;
  /** The service has taken the request. */
  onQueued(): void;
  /**
   * Optional: without it the form offers no button that leads to the models.
   */
  onDownloadModels?(): void;
}

function ReprocessDialogBody({ noteId, onOpenChange, onQueued, onDownloadModels }: ReprocessDialogProps) {
  const { t } = useTranslation();
  const close = () => onOpenChange(false);
  // Builds a handler and runs nothing yet. When called, it closes this dialog first, so whatever
  // `then` opens does not appear beneath it.
  const closeAnd = (then: () => void) => () => {
    close();
    then();
  };
  // The rest, `request`, carries the form's `submitting` and `refusalKey`.
  const { options, downloads, startDownload, submit, ...request } = useReprocessRequest(
    noteId,
    closeAnd(onQueued),
  );
  if (options === 'loading') {
    return (
      <p role="status" className="flex h-80 items-center justify-center gap-2 text-muted-foreground">
        <Spinner />
        {t('notes.reprocess.loading')}
      </p>
    );
  }
  if (options === 'failed') {
    return (
      <>
        <p role="alert">{t('notes.reprocess.loadFailed')}</p>
        <DialogFooter>
          <Button variant="outline" onClick={close}>
            {t('notes.speaker.cancel')}
          </Button>
        </DialogFooter>
      </>
    );
  }
  // With the two strings ruled out above, `options` is the loaded object and can be spread into
  // the form.
  return (
    <ReprocessForm
      {...options}
      {...request}
      downloadRows={
        <ReprocessDownloadRows engines={options.engines} downloads={downloads} onDownload={startDownload} />
      }
      onSubmit={submit}
      onCancel={close}
      onDownloadModels={onDownloadModels && closeAnd(onDownloadModels)}
    />
  );
}

/** Runs a meeting's recording through a model again. Its options are read anew each time it opens. */
export function ReprocessDialog(props: ReprocessDialogProps) {
  // The body is keyed by the note, so another note gets a fresh body and takes over neither
  // options nor choices from the one before.
  const { t } = useTranslation();
  return (
    <Dialog open={props.open} onOpenChange={props.onOpenChange}>
      <DialogContent>
        <DialogHeader>
          <DialogTitle>{t('notes.reprocess.title')}</DialogTitle>
          <DialogDescription>{t('notes.reprocess.description')}</DialogDescription>
        </DialogHeader>
        <ReprocessDialogBody key={props.noteId} {...props} />
      </DialogContent>
    </Dialog>
  );
}
