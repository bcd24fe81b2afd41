/*
 * Draws one question of the review: whether a label fits a note, with the reasons for the
 * suggestion and enough of the note to judge by. It changes nothing itself; the item and any
 * decision already made come from the parent, and the only action is opening the note. The reasons
 * come from the item's signals, and the facts line and the peek leave out whatever the item
 * doesn't have.
 */
import { useId } from 'react';
import { useTranslation } from 'react-i18next';
import type { LabelReviewItem } from '../../../../shared/bridge/labelRecords.ts';
import { formatDurationLong } from '../../../../shared/home/formats.ts';
import type { Translate } from '../../../../shared/translate.ts';
import { evidenceText, reasonText } from '../../../labels/labelReasons.ts';
import type { ReviewDecision } from '../../../labels/labelReview.ts';
import { formatStoredTime, WHOLE_DATE } from '../../../labels/page/labelSummary.ts';
import { listedName } from '../../../notes/listedName.ts';
import { openNoteInTree } from '../../../notes/store/index.ts';
import { useUiLocale } from '../../../settings/index.ts';
import { LabelChip, LabelDot } from '../LabelChip.tsx';

/**
 * Typed as a full record, so a new kind of decision does not compile until it has a text here.
 */
const DECISION_KEYS: Readonly<Record<ReviewDecision, string>> = {
  accepted: 'labels.review.decided.accepted',
  dismissed: 'labels.review.decided.dismissed',
  skipped: 'labels.review.decided.skipped',
};

/** When it was, how long it ran, and who was there. */
function factsLine(item: LabelReviewItem, t: Translate, locale?: string): string {
  // A name is preferred to an email. Whoever has neither becomes an empty array, which flatMap
  // drops, so no blank stands between the separators.
  const names = item.people.flatMap(({ name, email }) => name ?? email ?? []);
  // Whoever is not named in the line, whether missing from the list or listed without name and
  // email. With a peopleCount of 5 and three people listed, one of them nameless, two names are
  // shown and 3 more are counted.
  const count = item.peopleCount - names.length;
  // Parts that don't apply become false and are filtered out before the join, so no stray dot
  // remains. A duration of 0 and no names leave only the date. Without a single name the count is
  // left out too, as it is only ever added to names. A note that has no start is dated by its
  // creation.
  return [
    formatStoredTime(item.startedAt ?? item.createdAt, locale, { weekday: 'short', ...WHOLE_DATE }),
    item.durationMs > 0 && formatDurationLong(item.durationMs, t, locale),
    names.length > 0 &&
      names.join(t('common.listSeparator')) +
        (count > 0 ? ` ${t('labels.review.morePeople', { count })}` : ''),
  ]
    .filter(Boolean)
    .join(' · ');
}

function Peek({ turns }: { turns: LabelReviewItem['peek'] }) {
  const { t } = useTranslation();
  // Without turns the heading goes too, instead of standing over nothing.
  if (turns.length === 0) return null;
  return (
    <div className="mt-4 grid grid-cols-1 gap-1">
      <h3 className="kit-eyebrow">{t('labels.review.peek')}</h3>
      {turns.map(({ you, speaker, text }, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the turns of a card never change their places
        <p key={index} dir="auto" className="line-clamp-2 text-muted-foreground leading-5">
          <bdi className="font-medium text-foreground">
            {you ? t('notes.speaker.you') : (speaker ?? t('labels.review.someone'))}
          </bdi>
          : {text}
        </p>
      ))}
    </div>
  );
}

export function LabelReviewCard({
  item,
  decision,
}: {
  item: LabelReviewItem;
  /**
   * Undefined while the question is open. A card that already has an answer shows it beside the
   * chip.
   */
  decision: ReviewDecision | undefined;
}) {
  const { t } = useTranslation();
  const locale = useUiLocale();
  // Ties the article to its heading, so that the question becomes the card's accessible name. The
  // id is unique even with several cards on a page.
  const questionId = useId();
  const { noteId, spaceId, folderId, labelName: name, labelColor: color, signals } = item;
  // A note without a space cannot be opened in the tree, so the click then does nothing. The check
  // also narrows spaceId to a number for the call; folderId may stay null.
  const open = () =>
    spaceId !== null && openNoteInTree({ id: noteId, space_id: spaceId, folder_id: folderId });
  return (
    <article aria-labelledby={questionId} className="rounded-2xl border border-border bg-surface-1 p-6">
      <div className="flex items-center justify-between gap-3">
        <LabelChip name={name} color={color} kind="suggested" staticChip />
        {decision && <span className="kit-eyebrow">{t(DECISION_KEYS[decision])}</span>}
      </div>
      <h2 id={questionId} className="wrap-anywhere mt-3 font-display text-[26px] leading-8 tracking-tight">
        {t('labels.review.question', { name })}
      </h2>
      <ul className="mt-2 grid gap-0.5 leading-5">
        {signals.length === 0 && (
          <li className="text-muted-foreground">{t('labels.suggestion.noReason', { name })}</li>
        )}
        {signals.map((signal) => {
          // Not every signal has evidence to show. The dot before it sits inside the same
          // condition, so that it never trails behind a reason alone.
          const evidence = evidenceText(signal, name, t);
          return (
            <li key={signal.feature} className="flex gap-2">
              <LabelDot color={color} size={5} className="mt-2" />
              <span className="wrap-anywhere">
                {reasonText(signal, t)}
                {evidence && <span className="text-muted-foreground"> · {evidence}</span>}
              </span>
            </li>
          );
        })}
      </ul>
      <div className="mt-5 border-border-subtle border-t pt-4">
        <button
          type="button"
          dir="auto"
          className="kit-focusable wrap-anywhere line-clamp-2 rounded-sm text-start font-medium text-[15px] leading-6 hover:underline"
          onClick={open}
        >
          {listedName(item, t)}
        </button>
        <p className="text-muted-foreground text-xs leading-5">{factsLine(item, t, locale)}</p>
        {item.preview && (
          <p dir="auto" className="mt-2 line-clamp-2 leading-5">
            {item.preview}
          </p>
        )}
        <Peek turns={item.peek} />
      </div>
    </article>
  );
}
