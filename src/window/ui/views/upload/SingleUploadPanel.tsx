/*
 * Draws the single-file upload for each phase it can be in: selected, downloading from an address,
 * transcribing, complete or failed. `SingleUploadPanel` switches on `page.single.phase` and hands
 * the matching data to one of the panels. Downloading and transcribing share `WorkPanel` and
 * differ only in texts, percentage and what cancelling does. The panels change nothing themselves;
 * buttons call methods of `page`, and the next phase comes back through the props.
 */
import { useTranslation } from 'react-i18next';
import type { Failure } from '../../../../shared/codedError.ts';
import { sayFailure } from '../../../sayFailure.ts';
import type { SelectedUploadFile } from '../../../upload/singleUpload.ts';
import { useUploadQueue } from '../../../upload/uploadQueue.ts';
import { isUnreadable } from '../../../upload/uploadRequests.ts';
import { isTooLarge, providerNameOf, sizeLimitInMebibytes } from '../../../upload/uploadSettings.ts';
import type { UploadPage } from '../../../upload/useUploadPage.ts';
import { Card, IconTile } from '../../kit/cards/index.ts';
import { Button } from '../../kit/controls/index.ts';
import { ErrorIcon, FileAudioIcon, WarningIcon } from '../../kit/icons/index.ts';
import { Callout } from '../../kit/page/index.ts';
import { formatBytes } from '../../kit/texts/amounts.ts';
import { ModelLink } from './ModelLink.tsx';
import { UploadComplete } from './UploadComplete.tsx';
import { useWaitingText } from './useWaitingText.ts';
import { WorkProgress } from './WorkProgress.tsx';
import './upload.css';

/**
 * Heights of the moving bars. They double as React keys in `WorkPanel`, so no value may occur
 * twice.
 */
const BAR_HEIGHTS = [10, 18, 26, 32, 24, 16, 12];

/**
 * Asks for a go-ahead before the file is sent. A refused file keeps its card with a warning, but
 * only cancel is left.
 */
function SelectedFile({ page, file }: { page: UploadPage; file: SelectedUploadFile }) {
  const { t } = useTranslation();
  // The single file has to wait while the queue works, so the button is disabled, not hidden.
  const isQueueRunning = useUploadQueue(({ run }) => run !== null);
  // Depends on the configuration as well as on the size, so choosing another model can lift the
  // refusal without picking the file again.
  const isRefused = isTooLarge(page.config, file.sizeBytes);
  // Used only for the texts of the warning.
  const size = sizeLimitInMebibytes(page.config);
  return (
    <Card className="flex flex-col gap-4 p-4">
      <div className="flex items-center gap-3">
        <IconTile icon={FileAudioIcon} />
        <div className="me-auto grid min-w-0 justify-items-start">
          <bdi dir="ltr" title={file.name} className="max-w-full truncate font-medium text-sm">
            {file.name}
          </bdi>
          <p className="kit-note flex flex-wrap gap-x-3">
            {file.sizeBytes > 0 && <bdi dir="ltr">{formatBytes(file.sizeBytes, 1)}</bdi>}
            <ModelLink config={page.config} />
          </p>
        </div>
      </div>
      {isRefused && (
        <Callout tone="warning" icon={WarningIcon} title={t('notes.upload.byokTooLarge', { size })}>
          {t('notes.upload.byokTooLargeDetail', { size })}
        </Callout>
      )}
      <div className="flex gap-2">
        {!isRefused && (
          <Button autoFocus disabled={isQueueRunning} onClick={page.transcribe}>
            {t('notes.upload.transcribe')}
          </Button>
        )}
        <Button variant="ghost" onClick={page.reset}>
          {t('common.cancel')}
        </Button>
      </div>
    </Card>
  );
}

interface WorkPanelProps {
  label: string;
  isWaiting?: boolean;
  /**
   * Undefined while no name is known yet. The line keeps its height then, so the panel does not
   * jump when the name arrives.
   */
  name: string | undefined;
  percent: number;
  cancelText: string;
  onCancel(): void;
}

/**
 * Each bar starts 140 ms further into the animation than the one before: place 0 has no delay and
 * place 6 has -840 ms. Negative delays make all bars move from the first frame instead of setting
 * in one after the other. `data-waiting` is left off entirely when not waiting, because a value of
 * false would still be written as an attribute.
 */
const WorkPanel = ({ label, isWaiting, name, percent, cancelText, onCancel }: WorkPanelProps) => (
  <Card className="flex flex-col items-center gap-1 px-6 py-10 text-center">
    <div aria-hidden="true" className="upload-bars" data-waiting={isWaiting || undefined}>
      {BAR_HEIGHTS.map((height, place) => (
        <span key={height} style={{ height, animationDelay: `${place * -140}ms` }} />
      ))}
    </div>
    <WorkProgress percent={percent} label={label} className="my-4 max-w-64" />
    <p role="status" className="font-medium text-sm">
      {label}
    </p>
    <bdi className="kit-note h-4.5 max-w-full truncate">{name}</bdi>
    <Button size="sm" variant="outline" className="mt-4" onClick={onCancel}>
      {cancelText}
    </Button>
  </Card>
);

/**
 * Shows why the file failed, with its name below so the user knows which one is meant.
 */
function UploadFailure({ page, error, name }: { page: UploadPage; error: Failure; name: string }) {
  const { t } = useTranslation();
  // An unreadable file would fail the same way again, so no retry is offered. Starting over then
  // becomes the main button instead of the outlined one.
  const canRetry = !isUnreadable(error);
  return (
    <Callout
      tone="warning"
      icon={ErrorIcon}
      title={
        <span role="alert" className="wrap-anywhere">
          {sayFailure(error, t)}
        </span>
      }
      actions={
        <>
          {canRetry && (
            <Button size="sm" onClick={page.retry}>
              {t('common.retry')}
            </Button>
          )}
          <Button size="sm" variant={canRetry ? 'outline' : 'default'} onClick={page.reset}>
            {t('notes.upload.startOver')}
          </Button>
        </>
      }
    >
      <bdi className="wrap-anywhere line-clamp-2 w-fit">{name}</bdi>
    </Callout>
  );
}

/**
 * Picks the label for the running transcription; cancelling it resets the whole page state.
 */
function Transcribing({
  page,
  file,
  percent,
}: {
  page: UploadPage;
  file: SelectedUploadFile;
  percent: number;
}) {
  const { t } = useTranslation();
  const { config, speakers } = page;
  // Speaker models may still be downloading at this point, and their label goes before all others.
  const isFetching = speakers.models === 'fetching';
  // A waiting text is wanted only while nothing has been transcribed and no models are being
  // fetched. The hook gives null when there is none, and the ordinary label from `work` is used.
  const waits = useWaitingText(percent === 0 && !isFetching);
  // Names the provider only when the file leaves for one; local Whisper has its own text.
  const work = config.useLocalWhisper
    ? t('notes.upload.transcribingLocal')
    : t('notes.upload.transcribingProvider', { provider: providerNameOf(config) });
  return (
    <WorkPanel
      label={isFetching ? t('notes.upload.downloadingModels') : (waits ?? work)}
      isWaiting={waits !== null}
      name={file.name}
      percent={percent}
      cancelText={t('notes.upload.cancelTranscription')}
      onCancel={page.reset}
    />
  );
}

/** Whichever step the one file is at. */
export function SingleUploadPanel({ page }: { page: UploadPage }) {
  const { t } = useTranslation();
  const { single } = page;
  // The phase also narrows the type of `single`, so `file`, `progress` or `error` can be read only
  // in the cases that have them.
  switch (single.phase) {
    case 'selected':
      return <SelectedFile page={page} file={single.file} />;
    case 'downloading': {
      // The percentage counts only in the downloading stage. While the address is being resolved
      // the bar is held at 0, whatever `percent` says.
      const { stage, percent, title } = single.progress;
      return (
        <WorkPanel
          label={t(stage === 'resolving' ? 'notes.upload.urlResolving' : 'notes.upload.urlDownloading')}
          name={title}
          percent={stage === 'downloading' ? percent : 0}
          cancelText={t('notes.upload.urlCancelDownload')}
          onCancel={page.cancelDownload}
        />
      );
    }
    case 'transcribing':
      return <Transcribing page={page} file={single.file} percent={single.progress} />;
    case 'complete':
      return <UploadComplete page={page} uploaded={single} />;
    case 'error': {
      // The source is either a string or a selected file, depending on where the upload began, so
      // the name to show is taken from one or the other.
      const { error, source } = single;
      return (
        <UploadFailure page={page} error={error} name={typeof source === 'string' ? source : source.name} />
      );
    }
    // Other phases, such as idle, have no panel; the view shows the intake instead.
    default:
      return null;
  }
}
