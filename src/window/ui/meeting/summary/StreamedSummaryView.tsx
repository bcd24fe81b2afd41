/*
 * Shows one run of a note action from the wait for the model to the choice of keeping or dropping
 * a stopped text. The run's status and streaming flag decide the bar at the top, while a separate
 * loader phase decides what stands below it: an empty placeholder, the loader, or the text so far.
 * Nothing is saved here; stopping, keeping and discarding go to the caller.
 */
import { useTranslation } from 'react-i18next';
import { wholeMinutes } from '../../../../shared/meetings/view/index.ts';
import { closePartialMarkdown } from '../../../../shared/notes/closePartialMarkdown.ts';
import { DETAILED_NOTES_KEY, GENERATE_NOTES_KEY } from '../../../../shared/storage/builtinActions.ts';
import type { Translate } from '../../../../shared/translate.ts';
import { useSummaryLoaderPhase } from '../../../meetings/note/summaryLoader.ts';
import type { NoteActionState } from '../../../reasoning/noteActions/index.ts';
import { Button } from '../../kit/controls/index.ts';
import { Spinner } from '../../kit/page/index.ts';
import { Markdown } from '../../kit/texts/Markdown.tsx';
import './summary.css';

interface StreamedSummaryViewProps {
  run: NoteActionState;
  /** 0 without a transcript. */
  transcriptSeconds: number;
  /** The note has a saved summary. */
  hasPrevious: boolean;
  /**
   * Offered only while text is streaming in. The two callbacks after it are offered only once the
   * run has the status stopped.
   */
  onStop(): void;
  onKeep(): void;
  onDiscard(): void;
}

/** Any other action, the user's own among them, is told of in neutral words. */
const isSummaryActionKey = (key: string | null): boolean =>
  key === GENERATE_NOTES_KEY || key === DETAILED_NOTES_KEY;

/**
 * Both are needed: a run can be processing before any text streams, and then neither the bar with
 * its stop button nor the growing text applies.
 */
const isWriting = ({ status, streaming }: NoteActionState): boolean => status === 'processing' && streaming;

function RunBar({ run, hasPrevious, onStop, onKeep, onDiscard }: StreamedSummaryViewProps) {
  const { t } = useTranslation();
  if (isWriting(run)) {
    return (
      <div className="note-strip summary-bar">
        <Spinner />
        <span className="flex-1">
          {t(
            isSummaryActionKey(run.actionKey) ? 'notes.editor.summaryWriting' : 'notes.summaryStream.writing',
          )}
        </span>
        <Button variant="outline" size="sm" onClick={onStop}>
          {t('notes.summaryStream.stop')}
        </Button>
      </div>
    );
  }
  // A run that is waiting or has succeeded needs no bar. A stopped one asks what to do with its
  // text, and the wording depends on whether it was cut off and whether an earlier summary exists.
  if (run.status !== 'stopped') return null;
  return (
    <div className="note-strip summary-bar flex-wrap">
      <p role="status" className="flex-1 basis-56">
        <b className="font-medium text-foreground">
          {t(run.isCutOff ? 'notes.summaryStream.cutOff' : 'notes.summaryStream.stopped')}
        </b>
        {t('common.sentenceGap')}
        {t(hasPrevious ? 'notes.summaryStream.stoppedHintPrevious' : 'notes.summaryStream.stoppedHint')}
      </p>
      <Button variant="ghost" size="sm" onClick={onDiscard}>
        {t('notes.summaryStream.discard')}
      </Button>
      <Button size="sm" onClick={onKeep}>
        {t('notes.summaryStream.keep')}
      </Button>
    </div>
  );
}

/**
 * Zero seconds means no transcript, so the caption speaks of reading notes and not of a number of
 * minutes.
 */
const summaryLoaderCaption = (transcriptSeconds: number, t: Translate): string =>
  transcriptSeconds > 0
    ? t('notes.summaryLoader.readingMinutes', { count: wholeMinutes(transcriptSeconds) })
    : t('notes.summaryLoader.readingNotes');

function SummaryLoader({
  run,
  transcriptSeconds,
  isLeaving,
}: StreamedSummaryViewProps & { isLeaving: boolean }) {
  const { t } = useTranslation();
  // The attribute is set only while leaving: false turns into undefined, which React leaves out,
  // where a plain false would be written as the text "false" and still match a selector for its
  // presence.
  return (
    <div role="status" className="summary-loader" data-leaving={isLeaving || undefined}>
      <span aria-hidden="true" className="summary-loader-lines">
        <i />
        <i />
        <i />
      </span>
      <p className="summary-loader-caption">{summaryLoaderCaption(transcriptSeconds, t)}</p>
      <p className="text-[13px] text-muted-foreground">
        {t(
          isSummaryActionKey(run.actionKey)
            ? 'notes.summaryLoader.subSummary'
            : 'notes.summaryLoader.subOther',
        )}
      </p>
    </div>
  );
}

/** What the model has written. Until that is saved, half-written marks are closed. */
const StreamingMarkdown = ({ run }: { run: NoteActionState }) => (
  <div aria-busy={isWriting(run)}>
    <Markdown
      content={run.status === 'success' ? run.streamingText : closePartialMarkdown(run.streamingText)}
      isGrowing={isWriting(run)}
      className="summary-stream"
    />
  </div>
);

/** One run of a note action, while the model writes and until what it wrote is saved or dropped. */
export function StreamedSummaryView(props: StreamedSummaryViewProps) {
  const { run } = props;
  // The first chunk is told by its time not being null, so the loader's phase follows the arrival
  // of text and not the status of the run.
  const phase = useSummaryLoaderPhase(run.startedAt, run.firstChunkAt !== null);
  // The visible and leaving phases share one element, so React keeps the same nodes when the
  // loader starts to leave and doesn't build it afresh. The text appears only in the done phase,
  // even if chunks came earlier.
  return (
    <>
      <RunBar {...props} />
      {phase === 'waiting' && <div aria-busy="true" className="summary-loader" />}
      {(phase === 'visible' || phase === 'leaving') && (
        <SummaryLoader {...props} isLeaving={phase === 'leaving'} />
      )}
      {phase === 'done' && <StreamingMarkdown run={run} />}
    </>
  );
}
