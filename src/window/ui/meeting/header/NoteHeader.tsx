/*
 * Draws the head of a note: its facts and recording signs, the title, a row of people, folder,
 * labels and controls, and a line on the work being done. The larger pieces come ready made as
 * nodes from the caller, and the header only places them. What is seen and what is heard are kept
 * apart: a hidden live region speaks when a recording or the work on it changes, while the
 * frequent working steps are shown without being announced.
 */
import { Fragment, type ReactNode, useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { formatTimecode } from '../../../../shared/meetings/transcript/timeline.ts';
import type { PassStatus } from '../../../meetings/note/usePostMeetingPass.ts';
import { Button, IconButton } from '../../kit/controls/index.ts';
import { CalendarPageIcon, CloseIcon, ConsentIcon, InfoIcon } from '../../kit/icons/index.ts';
import { LiveDot, Spinner } from '../../kit/page/index.ts';
import { RecordingElapsedClock } from '../recording/LiveTranscribeButton.tsx';

interface NoteHeaderProps {
  /** Its kind, date, time and length, as far as it has them. */
  facts: readonly string[];
  isRecording: boolean;
  title: ReactNode;
  people: ReactNode;
  calendarEventName: string | null;
  folder: ReactNode;
  labels: ReactNode;
  consentNoted: boolean;
  isSaving: boolean;
  controls: ReactNode;
  /**
   * Null when there is nothing to tell. A status of kind "working" shows a spinner, and one of
   * kind "notice" can be dismissed.
   */
  status: PassStatus | null;
  /** Of what the status tells. */
  onUndo: (() => void) | null;
  onDismissStatus(): void;
}

/**
 * Each fact is its own React key, so the same text must not occur twice in the list. The dots
 * between them are hidden from screen readers, and the recording's dot gets a spoken text beside
 * it.
 */
function NoteHeaderEyebrow({ facts, isRecording, isSaving }: NoteHeaderProps) {
  const { t } = useTranslation();
  return (
    <div className="flex items-center gap-3">
      <p className="kit-eyebrow me-auto flex flex-wrap items-center gap-x-1.5">
        {facts.map((fact, index) => (
          <Fragment key={fact}>
            {index > 0 && <span aria-hidden="true">·</span>}
            <bdi>{fact}</bdi>
          </Fragment>
        ))}
        {isRecording && (
          <>
            <span aria-hidden="true">·</span>
            <LiveDot className="bg-accent" />
            <span role="status" className="sr-only">
              {t('app.mic.recording')}
            </span>
            <RecordingElapsedClock format={formatTimecode} />
          </>
        )}
      </p>
      {/* Here it moves nothing, though it comes and goes with every pause in the typing */}
      {isSaving && (
        <span className="flex flex-none items-center gap-1.5 text-muted-foreground text-xs">
          <Spinner size={11} />
          {t('notes.editor.saving')}
        </span>
      )}
    </div>
  );
}

/** For whoever hears the window: the signs of a recording only go away, and those of the work on it change all the time. */
function SpokenNews({ isRecording, status }: Pick<NoteHeaderProps, 'isRecording' | 'status'>) {
  const { t } = useTranslation();
  const isWorking = status?.kind === 'working';
  // Stricter than not working: a notice that is still shown also counts as not at rest.
  const isAtRest = !isRecording && status === null;
  // The flags of the last run, by which the effect tells a change from a state. A ref, because
  // writing it must not render again. It starts with the current values, so a note opened in the
  // middle of the work announces nothing.
  const before = useRef({ isRecording, isWorking });
  const [news, setNews] = useState('');
  useEffect(() => {
    // Read before the next line overwrites it; the other way round, no change would ever be seen.
    const was = before.current;
    before.current = { isRecording, isWorking };
    // Emptied at the start, so that the same sentence at the end of a second recording is a change
    // of text again. A live region speaks only when its content changes.
    if (isRecording) setNews('');
    // One piece of news per run, with the end of a recording first. If the work starts in the same
    // update, only the end is said. "Ready" needs the work to give way directly to rest: when a
    // notice follows the work, the ref already holds false by the time it is dismissed, and
    // nothing is said.
    if (was.isRecording && !isRecording) setNews(t('notes.meeting.endedByItself.title'));
    else if (!was.isWorking && isWorking) setNews(t('notes.reprocess.stage.running'));
    else if (was.isWorking && isAtRest) setNews(t('notes.transcript.ready'));
  }, [isRecording, isWorking, isAtRest, t]);
  // Stays in the page even when empty, because a live region has to exist before its text changes
  // for the change to be announced.
  return (
    <p aria-live="polite" className="sr-only">
      {news}
    </p>
  );
}

function StatusLine({ status, onUndo, onDismissStatus }: NoteHeaderProps) {
  const { t } = useTranslation();
  if (!status) return null;
  // The steps of the work come again with each piece of the recording, too often to be said
  const role = status.kind === 'working' ? undefined : 'status';
  // The key makes a new element when the kind changes, so the role comes with a fresh line instead
  // of being switched on an existing one. Within one kind only the message is replaced. Undo
  // depends on onUndo alone and may stand beside either kind.
  return (
    <div
      key={status.kind}
      role={role}
      className="mt-1 flex min-h-6 items-center gap-2 text-muted-foreground text-xs"
    >
      {status.kind === 'working' ? <Spinner /> : <InfoIcon size={13} className="flex-none" />}
      {status.message}
      {onUndo && (
        <Button variant="ghost" size="sm" className="h-6" onClick={onUndo}>
          {t('notes.transcript.undoRebuild')}
        </Button>
      )}
      {status.kind === 'notice' && (
        <IconButton label={t('notes.editor.dismiss')} className="size-6" onClick={onDismissStatus}>
          <CloseIcon size={13} />
        </IconButton>
      )}
    </div>
  );
}

function ConsentNotedMark() {
  const { t } = useTranslation();
  return (
    <span title={t('consent.noted.tooltip')} className="note-fact">
      <ConsentIcon size={13} />
      {t('consent.noted.label')}
    </span>
  );
}

export function NoteHeader(props: NoteHeaderProps) {
  const { t } = useTranslation();
  // SpokenNews is rendered without a condition: were it mounted only during a recording, its
  // memory of the state before would be lost just when the recording ends.
  return (
    <header>
      <SpokenNews {...props} />
      <NoteHeaderEyebrow {...props} />
      {props.title}
      <div className="mt-1.5 flex flex-wrap items-start justify-end gap-x-3 gap-y-1.5">
        <div className="-ms-2 flex min-h-7.5 min-w-0 flex-1 basis-44 flex-wrap items-center gap-x-0.5 text-muted-foreground text-xs">
          {props.people}
          {props.calendarEventName && (
            <span title={t('notes.editor.linkedEvent')} className="note-fact max-w-48">
              <CalendarPageIcon size={13} className="flex-none" />
              <bdi className="truncate">{props.calendarEventName}</bdi>
            </span>
          )}
          {props.folder}
          {props.labels}
          {props.consentNoted && <ConsentNotedMark />}
        </div>
        <div className="-me-1.5 flex h-7.5 items-center gap-1">{props.controls}</div>
      </div>
      <StatusLine {...props} />
    </header>
  );
}
