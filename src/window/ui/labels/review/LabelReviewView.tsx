/*
 * Leads through the suggestions one question at a time, by buttons or keys. The hook
 * useLabelReview holds the state; the parts here read from it and send their commands back through
 * its run function and a few callbacks. The view shows the current card with its answers, the
 * picker for another label, or, when there is no question, a resting state. It also keeps the
 * focus on its own region, since the shortcuts are heard there and not on the window.
 */
import { type KeyboardEvent, useEffect, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import { reviewGroups, reviewItemKey, reviewKeyAction, reviewProgress } from '../../../labels/labelReview.ts';
import { useLabelReview } from '../../../labels/useLabelReview.ts';
import { closeLabelPane, openLabelPane } from '../../../notes/store/index.ts';
import { Button, Progress } from '../../kit/controls/index.ts';
import { ArrowLeftIcon, CheckIcon, WarningIcon } from '../../kit/icons/index.ts';
import { isEscape } from '../../kit/keys/composedKeys.ts';
import { EmptyStateCard } from '../../kit/page/index.ts';
import { LabelDot } from '../LabelChip.tsx';
import { LabelFilterChip } from '../LabelFilterChip.tsx';
import { LabelReviewCard } from './LabelReviewCard.tsx';
import { AddAnotherLabel, ReviewAnswers } from './ReviewAnswers.tsx';

type ReviewProps = { review: ReturnType<typeof useLabelReview> };

function ReviewHeader({ review }: ReviewProps) {
  const { t } = useTranslation();
  // Text and bar appear only when total is above 0, which also keeps the division below from
  // giving NaN. With 1 of 4 done the bar stands at 25.
  const { done, total } = reviewProgress(review.state);
  return (
    <header className="mb-5 flex flex-wrap items-center gap-x-3 gap-y-2">
      <Button size="sm" variant="ghost" className="-ms-2" onClick={() => review.run('exit')}>
        <ArrowLeftIcon size={14} className="rtl:rotate-180" />
        {t('labels.review.exit')}
      </Button>
      <h1 className="flex-1 font-medium text-[15px]">{t('labels.review.title')}</h1>
      <p aria-live="polite" className="text-muted-foreground text-xs tabular-nums">
        {total > 0 && t('labels.review.progress', { done, total })}
      </p>
      {total > 0 && (
        <Progress
          aria-label={t('labels.review.progressLabel')}
          value={(100 * done) / total}
          className="w-24"
        />
      )}
    </header>
  );
}

function ReviewGroups({ review: { state, chooseGroup } }: ReviewProps) {
  const { t } = useTranslation();
  const groups = reviewGroups(state);
  // With a single label, its group and "all" would hold the same questions, so there is nothing to
  // choose.
  if (groups.length < 2) return null;
  // The chip for all shows the sum: groups with 3 and 2 open questions give 5.
  const open = groups.reduce((sum, group) => sum + group.open, 0);
  // Shaped like a group so that one map draws both. Its labelId of null is also what state.group
  // holds when no label is chosen, so the comparison below works for it unchanged.
  const all = { labelId: null, labelName: t('labels.review.all'), labelColor: null, open };
  return (
    <div role="radiogroup" aria-label={t('labels.review.groups')} className="mb-4 flex flex-wrap gap-1.5">
      {[all, ...groups].map(({ labelId, labelName, labelColor, open }) => (
        <LabelFilterChip
          key={labelId}
          role="radio"
          aria-checked={labelId === state.group}
          active={labelId === state.group}
          onClick={() => chooseGroup(labelId)}
        >
          {labelColor && <LabelDot color={labelColor} />}
          <bdi className="max-w-40 truncate">{labelName}</bdi>
          <span className="text-muted-foreground tabular-nums">{open}</span>
        </LabelFilterChip>
      ))}
    </div>
  );
}

/** What shows while there is no question. */
function ReviewRest({ review }: ReviewProps) {
  const { t } = useTranslation();
  const { total, skipped } = reviewProgress(review.state);
  // Loading and failure are told apart before the counts are looked at; otherwise a queue that was
  // never read would be reported as empty.
  if (review.status === 'loading')
    return <p className="py-16 text-center text-muted-foreground">{t('labels.review.loading')}</p>;
  if (review.status === 'failed') {
    return (
      <EmptyStateCard icon={WarningIcon} title={t('common.unknownError')}>
        <Button size="sm" onClick={review.retry}>
          {t('common.retry')}
        </Button>
      </EmptyStateCard>
    );
  }
  // A total of 0 means there was nothing to ask, while a higher one means that all was gone
  // through. Skipped questions can be taken up again from here, and the button for that is missing
  // when there are none.
  return (
    <EmptyStateCard
      icon={CheckIcon}
      title={t(total === 0 ? 'labels.review.nothing' : 'labels.review.caughtUp')}
      description={t(total === 0 ? 'labels.review.nothingHelp' : 'labels.review.caughtUpHelp')}
    >
      {skipped > 0 && (
        <Button size="sm" variant="outline" onClick={review.revisitSkipped}>
          {t('labels.review.revisit', { count: skipped })}
        </Button>
      )}
      <Button size="sm" onClick={() => review.run('exit')}>
        {t('labels.review.finish')}
      </Button>
    </EmptyStateCard>
  );
}

/** Asks about one suggestion after the other: of one label at first, or with null of all. */
export function LabelReviewView({ labelId }: { labelId: number | null }) {
  const { t } = useTranslation();
  const region = useRef<HTMLElement>(null);
  // The way out depends on where the review began: one label leads back to that label's pane, and
  // the whole queue closes the pane.
  const review = useLabelReview(labelId, () =>
    labelId === null ? closeLabelPane() : openLabelPane({ kind: 'label', labelId }),
  );
  const { state, status, current, adding } = review;

  // The button that had the focus may have gone with its question, and the keys must go on working
  const hasQuestion = current !== null;
  // biome-ignore lint/correctness/useExhaustiveDependencies: each of them changes which controls there are
  useEffect(() => {
    // The section takes the focus by script, which its tabIndex of -1 allows. While a label is
    // being added the focus is left alone, because the picker needs it for typing. preventScroll
    // keeps the page where it is.
    if (!adding) region.current?.focus({ preventScroll: true });
  }, [status, hasQuestion, adding]);

  function pressKey(event: KeyboardEvent): void {
    if (adding && isEscape(event)) review.endAdding();
    // While adding, no key is read as a command, so an "n" typed into the picker cannot dismiss a
    // question. Escape is the one key handled then, and it ends the adding.
    const command = !adding && reviewKeyAction(event);
    // Enter on a focused button is left to the browser, which clicks that button. Running a
    // command as well would act twice on one key press.
    if (!command || (event.key === 'Enter' && event.target instanceof HTMLButtonElement)) return;
    // Held keys are stopped here too, even when the check below then ignores them. Moving back and
    // forth may repeat, as it answers nothing.
    event.preventDefault();
    // A key that is held down would answer questions that nobody has read
    if (!event.repeat || command === 'next' || command === 'prev') review.run(command);
  }

  // The picker takes the place of the answers and of the resting state, but a current card stays
  // visible above it.
  return (
    <section
      ref={region}
      tabIndex={-1}
      aria-label={t('labels.review.title')}
      className="kit-scroll h-full bg-background outline-none"
      onKeyDown={pressKey}
    >
      <div className="mx-auto max-w-2xl bg-inherit px-6 pt-8">
        <ReviewHeader review={review} />
        <ReviewGroups review={review} />
        {current && <LabelReviewCard item={current} decision={state.decisions[reviewItemKey(current)]} />}
        {adding && <AddAnotherLabel item={adding} onDone={review.endAdding} />}
        {!adding &&
          (current ? (
            <ReviewAnswers name={current.labelName} run={review.run} />
          ) : (
            <ReviewRest review={review} />
          ))}
      </div>
    </section>
  );
}
