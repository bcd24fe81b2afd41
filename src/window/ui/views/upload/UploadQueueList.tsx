/*
 * Lists the queued uploads with their states, and offers to start, cancel or clear them. The queue
 * and its run come from a shared store, so the list shows work that began before it was mounted,
 * while the page object supplies the folders, the start and the clearing. Each row picks its end
 * from its item: removal, a failure with a way on, progress, or the finished note. The header
 * counts finished items, and the footer with folder and start button is there only while no run is
 * set and something is unfinished.
 */
import { useTranslation } from 'react-i18next';
import { openNote } from '../../../panel/panelNavigation.ts';
import { sayFailure } from '../../../sayFailure.ts';
import { isUnderWay } from '../../../upload/singleUpload.ts';
import {
  cancelAll,
  isFinished,
  removeFromQueue,
  summaryOf,
  tryAgain,
  type UploadQueueItem,
  useUploadQueue,
} from '../../../upload/uploadQueue.ts';
import { isUnreadable } from '../../../upload/uploadRequests.ts';
import type { UploadPage } from '../../../upload/useUploadPage.ts';
import { Card } from '../../kit/cards/index.ts';
import { classNames } from '../../kit/classNames.ts';
import { Button, IconButton, Progress } from '../../kit/controls/index.ts';
import {
  CheckIcon,
  CloseIcon,
  ErrorIcon,
  QueuedIcon,
  RefreshArrowsIcon,
  WarningIcon,
} from '../../kit/icons/index.ts';
import { onFirstClick } from '../../kit/onFirstClick.ts';
import { Spinner } from '../../kit/page/index.ts';
import { UploadFolderSelect } from './UploadFolderSelect.tsx';
import { useWaitingText } from './useWaitingText.ts';
import { WorkProgress } from './WorkProgress.tsx';

/**
 * The check against the status type makes a status without a mark a compile error, so the lookup
 * in a row always finds one.
 */
const STATUS_MARKS = {
  queued: <QueuedIcon size={15} className="flex-none text-muted-foreground" />,
  downloading: <Spinner size={15} />,
  transcribing: <Spinner size={15} />,
  done: <CheckIcon size={15} className="flex-none text-success" />,
  error: <ErrorIcon size={15} className="flex-none text-destructive" />,
} satisfies Record<UploadQueueItem['status'], unknown>;

function ItemProgress({ item: { status, progress, name } }: { item: UploadQueueItem }) {
  // Only a transcription at zero percent counts as not begun. A download at zero is not waiting
  // for anything, so it goes straight to the pulsing bar.
  const waits = useWaitingText(status === 'transcribing' && progress === 0);
  if (waits) return <span className="me-2 flex-none text-muted-foreground text-xs">{waits}</span>;
  return <WorkProgress percent={progress} label={name} className="me-2 w-24 flex-none" />;
}

/**
 * The order of the cases matters: queued comes first, then a failure, then a missing note, and
 * what is left has a note to open.
 */
function ItemEnd({ item }: { item: UploadQueueItem }) {
  const { t } = useTranslation();
  const { note } = item;
  // Built once because two cases below use it. The first-click guard keeps a double click from
  // also removing the row that moves up under the pointer.
  const removal = (
    <IconButton
      label={t('notes.upload.removeFromQueue')}
      onClick={onFirstClick(() => removeFromQueue(item.id))}
    >
      <CloseIcon size={14} />
    </IconButton>
  );
  if (item.status === 'queued') return removal;
  // A file that cannot be read gets removal instead of a retry. Any other failure can be tried
  // again.
  if (item.error) {
    const text = sayFailure(item.error, t);
    return (
      <>
        <span title={text} className="line-clamp-2 max-w-3/5 text-end text-destructive text-xs">
          {text}
        </span>
        {isUnreadable(item.error) ? (
          removal
        ) : (
          <IconButton label={t('common.retry')} onClick={onFirstClick(() => tryAgain(item.id))}>
            <RefreshArrowsIcon size={14} />
          </IconButton>
        )}
      </>
    );
  }
  // No failure and no note yet, so the row shows how far the work is.
  if (!note) return <ItemProgress item={item} />;
  const warning = t('notes.upload.diarizationWarning');
  return (
    <>
      {item.diarizationWarning && (
        <span role="img" aria-label={warning} title={warning} className="text-warning">
          <WarningIcon size={14} />
        </span>
      )}
      <Button size="sm" variant="ghost" onClick={() => openNote(note.id, note.folderId)}>
        {t('notes.upload.openNote')}
      </Button>
    </>
  );
}

/**
 * Starting is blocked while a single upload is under way and while the speaker models are being
 * fetched. The folder can still be changed meanwhile.
 */
function QueueStart({ page }: { page: UploadPage }) {
  const { t } = useTranslation();
  return (
    <div className="flex flex-wrap items-center justify-end gap-2 px-4 py-3">
      <UploadFolderSelect
        folders={page.folders}
        folderId={page.queueFolderId}
        onChoose={page.chooseQueueFolder}
      />
      <Button
        disabled={isUnderWay(page.single) || page.speakers.models === 'fetching'}
        onClick={page.startQueue}
      >
        {t('notes.upload.transcribe')}
      </Button>
    </div>
  );
}

export function UploadQueueList({ page }: { page: UploadPage }) {
  const { t } = useTranslation();
  const { queue, run } = useUploadQueue();
  // Besides hiding an empty card, this keeps the percentage below from dividing by zero.
  if (queue.length === 0) return null;
  // Drives the bar: three finished items out of four give 75.
  const finished = queue.filter(isFinished).length;
  const isOver = finished === queue.length;
  // A run that is still set after the last item has finished does not count as running, so the
  // button then clears the queue instead of cancelling it.
  const isRunning = run !== null && !isOver;
  const summary = summaryOf(queue, t);
  return (
    <Card divided>
      <div className="flex min-h-12 items-center gap-4 ps-4 pe-2">
        <p role="status" className="flex-none font-medium tabular-nums">
          {summary}
        </p>
        <Progress aria-label={summary} value={(finished / queue.length) * 100} className="last:me-2" />
        <Button size="sm" variant="ghost" onClick={onFirstClick(isRunning ? cancelAll : page.clearQueue)}>
          {t(isRunning ? 'notes.upload.cancelAll' : 'notes.upload.clearQueue')}
        </Button>
      </div>
      <ul className="kit-scroll max-h-72 divide-y divide-border-subtle">
        {queue.map((item) => (
          <li
            key={item.id}
            className={classNames(
              'flex min-h-11 items-center gap-2.5 ps-4 pe-2',
              item.error && 'bg-destructive/4',
            )}
          >
            {STATUS_MARKS[item.status]}
            <span title={item.name} className="me-auto flex min-w-0">
              <bdi className="truncate">{item.name}</bdi>
            </span>
            <ItemEnd item={item} />
          </li>
        ))}
      </ul>
      {!run && !isOver && <QueueStart page={page} />}
    </Card>
  );
}
