/*
 * Holds the controls under a review card: the buttons that answer a question with a list of their
 * keys, and the picker that gives the same note another label. The buttons only send commands to
 * the review, which decides what follows. The picker stores its label directly and then calls
 * onDone.
 */
import { useTranslation } from 'react-i18next';
import type { LabelReviewItem } from '../../../../shared/bridge/labelRecords.ts';
import { commandKeyCap } from '../../../hotkeys/keyNames.ts';
import type { ReviewCommand } from '../../../labels/labelReview.ts';
import { applyLabelLinks } from '../../../labels/labelStore.ts';
import { useLabelWrites } from '../../../labels/useLabelWrites.ts';
import { listedName } from '../../../notes/listedName.ts';
import { Button } from '../../kit/controls/index.ts';
import { CheckIcon } from '../../kit/icons/index.ts';
import { onFirstClick } from '../../kit/onFirstClick.ts';
import { KbdChip } from '../../kit/page/index.ts';
import { LabelPicker } from '../LabelPicker.tsx';

/**
 * Only for display: the view reads the keys through reviewKeyAction, so a change here changes the
 * hint and not the shortcut. It is a function so that the name of the command key is asked for at
 * render time. The second entry of each pair is a translation key, which also serves as the React
 * key and so must not occur twice.
 */
const keyHints = (): Array<[keys: string[], text: string]> => [
  [['Y'], 'labels.review.keys.accept'],
  [['N'], 'labels.review.keys.dismiss'],
  [['S'], 'labels.review.keys.skip'],
  [['A'], 'labels.review.keys.acceptAndAdd'],
  [['←', '→'], 'labels.review.keys.move'],
  [[commandKeyCap(), 'Z'], 'labels.review.keys.undo'],
];

/** The next question comes at once: a double click must not answer that too. */
export function ReviewAnswers({ name, run }: { name: string; run(command: ReviewCommand): void }) {
  const { t } = useTranslation();
  // The bar sticks to the bottom while the card scrolls beneath it. It inherits its background
  // from the view's wrapper, which inherits it from the section; if one of them dropped it, the
  // card would show through the buttons.
  return (
    <div className="sticky bottom-0 grid grid-cols-1 gap-3.5 bg-inherit py-4">
      <div className="flex flex-wrap gap-2">
        <Button className="max-w-full" onClick={onFirstClick(() => run('accept'))}>
          <CheckIcon size={15} className="flex-none" />
          <span className="truncate">{t('labels.review.accept', { name })}</span>
        </Button>
        <Button variant="outline" onClick={onFirstClick(() => run('dismiss'))}>
          {t('labels.review.dismiss')}
        </Button>
        <Button variant="ghost" onClick={onFirstClick(() => run('skip'))}>
          {t('labels.review.skip')}
        </Button>
        <Button variant="ghost" className="ms-auto" onClick={onFirstClick(() => run('acceptAndAdd'))}>
          {t('labels.review.acceptAndAdd')}
        </Button>
      </div>
      <ul className="flex flex-wrap gap-x-4 gap-y-1.5 text-muted-foreground text-xs">
        {keyHints().map(([keys, text]) => (
          <li key={text} className="flex items-center gap-1.5">
            <span dir="ltr" className="flex gap-0.5">
              {keys.map((key) => (
                <KbdChip key={key}>{key}</KbdChip>
              ))}
            </span>
            {t(text)}
          </li>
        ))}
      </ul>
    </div>
  );
}

/** A second label for the note that was just answered. It is no step of the review, and so is not undone with one. */
export function AddAnotherLabel({ item, onDone }: { item: LabelReviewItem; onDone(): void }) {
  const { t } = useTranslation();
  // The write goes through its own save and not through run, so it does not touch the progress of
  // the review.
  const { save } = useLabelWrites();
  // The label just answered is kept out of the list. If note 1 was accepted for label 1, picking
  // label 2 applies label 2 to note 1 alone. The button closes the picker without a write.
  return (
    <div className="my-4 grid grid-cols-1 gap-2 rounded-2xl border border-border bg-surface-1 p-3">
      <div className="flex items-center gap-3 ps-1">
        <p className="min-w-0 flex-1 truncate font-medium">
          {t('labels.review.addAnother', {
            title: listedName(item, t),
          })}
        </p>
        <Button size="sm" variant="ghost" onClick={onDone}>
          {t('labels.review.addDone')}
        </Button>
      </div>
      <LabelPicker
        exceptId={item.labelId}
        onChosen={onDone}
        onPick={({ id }) => save(applyLabelLinks([item.noteId], id))}
      />
    </div>
  );
}
