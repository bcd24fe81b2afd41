/*
 * Shows proposed labels in a dialog, where each can be renamed, recolored, created or skipped. The
 * rows live in `useLabelProposals`; `Proposals` binds each one to `change` and `create`, and the
 * components below report patches upwards and keep no copy. A row's `status` decides its controls:
 * `open` and `failed` can be edited, `creating` locks the row, and `created` and `skipped` put a
 * mark or a word where the buttons were. Once a row is created, the footer can lead on to the
 * review.
 */
import { useTranslation } from 'react-i18next';
import { MAX_NAME_LENGTH } from '../../../shared/labels/labelLimits.ts';
import { colorAfter, LABEL_COLOR_KEYS } from '../../labels/labelChips.ts';
import { type LabelProposalRow, useLabelProposals } from '../../labels/useLabelProposals.ts';
import { Button, Input } from '../kit/controls/index.ts';
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '../kit/dialogs/index.ts';
import { CheckIcon } from '../kit/icons/index.ts';
import { Spinner } from '../kit/page/index.ts';
import { LabelDot } from './LabelChip.tsx';

/**
 * `onChange` takes just the fields that change; the parent adds the row they belong to.
 */
interface ProposalProps {
  row: LabelProposalRow;
  onChange(patch: Partial<LabelProposalRow>): void;
  onCreate(): void;
}

/**
 * Without `onReview` the footer has no review button, whatever has been created.
 */
interface LabelProposalsProps {
  onOpenChange(open: boolean): void;
  /** Leads to the suggestions that the new labels have. */
  onReview?(): void;
}

/**
 * The two final states return early, which leaves the buttons for `open`, `creating` and `failed`.
 * After a failure Create is therefore enabled again and serves as the retry.
 */
function ProposalAnswer({ row: { status, name, domain }, onChange, onCreate }: ProposalProps) {
  const { t } = useTranslation();
  if (status === 'created')
    return <CheckIcon size={16} role="img" aria-label={t('labels.calendar.done')} className="text-success" />;
  if (status === 'skipped')
    return <span className="text-muted-foreground text-xs">{t('labels.calendar.skipped')}</span>;
  // Both buttons are disabled during the write, so a second click cannot start another or skip the
  // row halfway. A name of three spaces trims to nothing and disables Create too, though the
  // trimming is for this check only.
  const isCreating = status === 'creating';
  return (
    <>
      <Button
        size="sm"
        variant="outline"
        aria-label={t('labels.calendar.createAria', { name, domain })}
        disabled={isCreating || name.trim() === ''}
        onClick={onCreate}
      >
        {isCreating && <Spinner />}
        {t('labels.calendar.create')}
      </Button>
      <Button size="sm" variant="ghost" disabled={isCreating} onClick={() => onChange({ status: 'skipped' })}>
        {t('labels.calendar.skip')}
      </Button>
    </>
  );
}

function Proposal(props: ProposalProps) {
  const { t } = useTranslation();
  // `suggested` may be absent from a row, and a created row then reports a count of 0.
  const { status, name, domain, color, count, suggested = 0, error } = props.row;
  // A failed row shows `error` in place of this note. The sentence about where the domain appears
  // serves the other statuses, `skipped` included.
  const note =
    status === 'created'
      ? t('labels.calendar.created', { count: suggested })
      : t('labels.calendar.appears', { domain, count });
  // Typing a name also sets `status` to `open`. After a failure this swaps the error for the note
  // and unlocks the color button, which is disabled in every status but `open`.
  return (
    <li className="flex items-start gap-2 py-2.5">
      <button
        type="button"
        aria-label={t('labels.calendar.changeColor', { color: t(LABEL_COLOR_KEYS[color]) })}
        disabled={status !== 'open'}
        className="label-swatch kit-focusable mt-0.5"
        onClick={() => props.onChange({ color: colorAfter(color) })}
      >
        <LabelDot color={color} size={10} />
      </button>
      <div className="min-w-0 flex-1">
        {status === 'open' || status === 'failed' ? (
          <Input
            dir="auto"
            aria-label={t('labels.calendar.nameFor', { domain })}
            value={name}
            maxLength={MAX_NAME_LENGTH}
            className="h-7.5 px-2 font-medium"
            onChange={({ target }) => props.onChange({ name: target.value, status: 'open' })}
          />
        ) : (
          <p className="truncate px-[9px] font-medium leading-7.5">
            <bdi>{name}</bdi>
          </p>
        )}
        <p aria-live="polite" className="mt-1 px-[9px] text-muted-foreground text-xs">
          {status === 'failed' ? <span className="text-destructive">{error}</span> : note}
        </p>
      </div>
      <div className="flex h-7.5 min-w-28 flex-none items-center justify-end gap-1">
        <ProposalAnswer {...props} />
      </div>
    </li>
  );
}

function Proposals({ onOpenChange, onReview }: LabelProposalsProps) {
  const { t } = useTranslation();
  const { rows, change, create } = useLabelProposals();
  // Closes the dialog before leading on, so that it does not stay open over the place the review
  // leads to.
  const review = () => {
    onOpenChange(false);
    onReview?.();
  };
  // `rows` is null until the proposals are there, which shows the spinner; an empty array means
  // there are none and shows the message. In both cases the list has no children and
  // `empty:hidden` takes it away. Rows are keyed by `domain`, which has to be unique, and a field
  // keeps its focus while its name changes.
  return (
    <>
      {rows === null && <Spinner size={16} className="mx-auto my-7 text-faint" />}
      {rows?.length === 0 && (
        <p className="py-6 text-center text-muted-foreground">{t('labels.calendar.empty')}</p>
      )}
      <ul className="kit-scroll max-h-[50vh] divide-y divide-border-subtle empty:hidden">
        {rows?.map((row) => (
          <Proposal
            key={row.domain}
            row={row}
            onChange={(patch) => change(row, patch)}
            onCreate={() => create(row)}
          />
        ))}
      </ul>
      <DialogFooter>
        <Button variant="outline" onClick={() => onOpenChange(false)}>
          {t('labels.calendar.close')}
        </Button>
        {onReview && rows?.some(({ status }) => status === 'created') && (
          <Button onClick={review}>{t('labels.calendar.review')}</Button>
        )}
      </DialogFooter>
    </>
  );
}

/** Offers a label for each domain that recurs among the invitees of the user's meetings. */
export function LabelProposalsDialog({ open, ...props }: LabelProposalsProps & { open: boolean }) {
  // `open` stays with the dialog, and the callbacks go on to `Proposals`, whose Close button uses
  // the same `onOpenChange` as the dialog itself.
  const { t } = useTranslation();
  return (
    <Dialog open={open} onOpenChange={props.onOpenChange}>
      <DialogContent className="max-w-[520px] grid-cols-1">
        <DialogHeader>
          <DialogTitle>{t('labels.calendar.title')}</DialogTitle>
          <DialogDescription>{t('labels.calendar.description')}</DialogDescription>
        </DialogHeader>
        <Proposals {...props} />
      </DialogContent>
    </Dialog>
  );
}
