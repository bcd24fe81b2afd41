/*
 * Shows the Voices page and owns the review behind it. The status in the review's store picks what
 * stands below the header: the progress of a build, the review itself with the last decision above
 * it, or a callout with a retry. Refresh and retry both start a build, and the page follows the
 * status from there. Within the review, the counts from voicesProgress decide between the list and
 * a closing card.
 */
import { useEffect, useState } from 'react';
import { useStore } from 'zustand';
import { useLastDecision } from '../../../voices/lastDecision.ts';
import { voicesProgress } from '../../../voices/voiceDirectoryModel.ts';
import { buildPercent, VoiceReview } from '../../../voices/voiceReview.ts';
import { Card } from '../../kit/cards/index.ts';
import { Button, Progress } from '../../kit/controls/index.ts';
import { AllDoneIcon, InfoIcon, RefreshArrowsIcon, UsersIcon, WarningIcon } from '../../kit/icons/index.ts';
import { Callout, EmptyStateCard, KbdChip, PageHeader, Spinner } from '../../kit/page/index.ts';
import { useToast, useUndoToast } from '../../kit/toasts/index.ts';
import { ViewColumn } from '../ViewColumn.tsx';
import { useVoiceWords } from './useVoiceWords.ts';
import { VoiceList } from './VoiceList.tsx';

/**
 * When the phase is done the page may still be loading, so the last text stays up until the status
 * changes.
 */
const PHASE_TEXTS = {
  reading: 'voices.loading.reading',
  comparing: 'voices.loading.comparing',
  grouping: 'voices.loading.grouping',
  done: 'voices.loading.grouping',
};

/**
 * This is for display alone: the keys are handled in the voice list, so a changed key has to be
 * changed here too. The text serves as React key and must differ between entries.
 */
const KEY_LEGEND = [
  { keys: ['↵'], text: 'voices.keys.confirm' },
  { keys: ['␣'], text: 'voices.keys.play' },
  { keys: ['1', '2', '3'], text: 'voices.keys.samples' },
];

function Building({ review }: { review: VoiceReview }) {
  const { t } = useVoiceWords();
  const progress = useStore(review.store, (state) => state.progress);
  // Before the first report there is no progress, and the build is shown as reading.
  const text = t(PHASE_TEXTS[progress?.phase ?? 'reading']);
  return (
    <Card className="flex flex-col items-center gap-4 px-6 py-12">
      <p role="status" className="flex items-center gap-2 font-medium">
        <Spinner />
        {text}
      </p>
      <Progress aria-label={text} value={buildPercent(progress)} className="max-w-64" />
      <Button size="sm" variant="outline" onClick={() => review.cancelBuild()}>
        {t('voices.cancel')}
      </Button>
    </Card>
  );
}

function ReviewProgress({ named, total }: { named: number; total: number }) {
  const { t, counted, number } = useVoiceWords();
  const text = t('voices.progress', { ...counted(total), named: number(named) });
  // Naming 3 of 12 voices fills 25 percent. The lower bound of 1 keeps a total of 0 from dividing
  // by zero.
  return (
    <div className="flex flex-col gap-2.5">
      <div className="flex flex-wrap items-center gap-x-4 gap-y-1">
        <p aria-live="polite" className="me-auto font-medium tabular-nums">
          {text}
        </p>
        {KEY_LEGEND.map(({ keys, text: legend }) => (
          <span key={legend} className="kit-note flex items-center gap-1">
            {keys.map((key) => (
              <KbdChip key={key}>{key}</KbdChip>
            ))}
            <span className="ms-0.5">{t(legend)}</span>
          </span>
        ))}
      </div>
      <Progress aria-label={text} value={(named / Math.max(1, total)) * 100} />
    </div>
  );
}

function LastDecision({ review }: { review: VoiceReview }) {
  const { t, counted } = useVoiceWords();
  const decision = useLastDecision();
  if (!decision) return null;
  // A decision may come without notes, which then counts as 0 meetings.
  const { kind, name, noteIds = [] } = decision;
  // The kind is part of the text key, so a new kind of decision needs a text of its own under
  // voices.last.
  return (
    <div className="-my-2 flex items-center gap-3">
      <p className="kit-note wrap-anywhere min-w-0">
        {t(`voices.last.${kind}`, { name, ...counted(noteIds.length) })}
      </p>
      <Button size="sm" variant="outline" aria-label={t('voices.last.undo')} onClick={() => review.undo()}>
        {t('notes.spaces.undo')}
      </Button>
    </div>
  );
}

function Reviewing({ review }: { review: VoiceReview }) {
  const { t, counted } = useVoiceWords();
  // Without a selector this follows the whole store and is drawn again at each change, typing
  // included. The memo on the cards keeps that from reaching every one of them.
  const state = useStore(review.store);
  const { named, total, remaining } = voicesProgress(state);
  // Counted over all clusters and not just the visible ones, so that the button stays there to
  // bring hidden cards back.
  const heardOnce = state.clusters.filter(({ meetingCount }) => meetingCount === 1).length;
  // Nothing waiting, nothing named and nothing skipped means that there was no voice to review.
  // Once one has been named or skipped, the closing card below takes over instead.
  if (state.clusters.length + named + state.skipped === 0) {
    return (
      <EmptyStateCard
        icon={UsersIcon}
        title={t('voices.empty.title')}
        description={t('voices.empty.description')}
      />
    );
  }
  // Counts voices and meetings separately, each with its own plural. It is shown when none remain
  // and at least one was named; if all were skipped, the closing card falls back to the empty
  // title.
  const done = t('voices.done.title', {
    ...counted(named),
    across: t('voices.across', counted(state.namedNoteIds.length)),
  });
  return (
    <>
      {total > 0 && <ReviewProgress named={named} total={total} />}
      {remaining > 0 ? (
        <VoiceList review={review} />
      ) : (
        <EmptyStateCard
          icon={named > 0 ? AllDoneIcon : UsersIcon}
          title={named > 0 ? done : t('voices.empty.title')}
          description={t('voices.done.description')}
        />
      )}
      {heardOnce > 0 && (
        <Button
          variant="ghost"
          className="self-center"
          onClick={() => review.dispatch({ type: 'toggleOnce' })}
        >
          {state.showOnce ? t('voices.once.hide') : t('voices.once.show', counted(heardOnce))}
        </Button>
      )}
    </>
  );
}

export function VoicesView() {
  const { t } = useVoiceWords();
  const { toast } = useToast();
  const offerUndo = useUndoToast();
  // The initializer runs once per mount, so the review and its stores outlive redraws. Building it
  // in the component body would lose the drafts at the next render.
  const [review] = useState(() => new VoiceReview({ toast, offerUndo }));
  const status = useStore(review.store, (state) => state.status);
  // The arrow passes on what open returns, and React takes that as the cleanup to run when the
  // page goes away.
  useEffect(() => review.open(), [review]);
  // A failure and a cancelled build share one callout. They differ in tone, icon and title, and
  // both offer to build again.
  const hasFailed = status === 'error';
  return (
    <ViewColumn>
      <PageHeader
        className="flex-wrap gap-y-3"
        title={t('voices.title')}
        description={t('voices.description')}
        actions={
          status === 'ready' && (
            <Button variant="outline" onClick={() => review.build()}>
              <RefreshArrowsIcon size={14} />
              {t('voices.refresh')}
            </Button>
          )
        }
      />
      {status === 'loading' && <Building review={review} />}
      {status === 'ready' && <LastDecision review={review} />}
      {status === 'ready' && <Reviewing review={review} />}
      {(hasFailed || status === 'cancelled') && (
        <Callout
          tone={hasFailed ? 'warning' : 'default'}
          icon={hasFailed ? WarningIcon : InfoIcon}
          title={t(hasFailed ? 'voices.error' : 'voices.cancelled')}
          actions={
            <Button size="sm" variant="outline" onClick={() => review.build()}>
              {t('voices.retry')}
            </Button>
          }
        />
      )}
    </ViewColumn>
  );
}
