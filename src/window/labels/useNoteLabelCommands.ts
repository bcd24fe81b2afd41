/*
 * Applies and rejects labels on a single note by passing lists of one to the same store writes
 * that take many. What follows, a hint or an offer to undo, waits for `save` to report success.
 */
import { useTranslation } from 'react-i18next';
import type { NoteLabelLink } from '../../shared/bridge/labelRecords.ts';
import { applyLabelLinks, rejectLabelLinks } from './labelStore.ts';
import { useLabelFirstHint, useLabelUndoToast } from './labelToasts.ts';
import { useLabelWrites } from './useLabelWrites.ts';

export type NoteLabelCommands = ReturnType<typeof useNoteLabelCommands>;

/** What the user can do with the labels of one note. Each tells of its own failure. */
export function useNoteLabelCommands(noteId: number) {
  const { t } = useTranslation();
  const { save } = useLabelWrites();
  const hint = useLabelFirstHint();
  const offerUndo = useLabelUndoToast();

  async function apply(labelId: number): Promise<void> {
    if (await save(applyLabelLinks([noteId], labelId))) hint();
  }

  // The state only picks the wording, dismissed for a suggestion and removed for any other; the
  // write is the same. `previous` holds what the undo needs.
  async function reject({
    label_id,
    name,
    state,
  }: Pick<NoteLabelLink, 'label_id' | 'name' | 'state'>): Promise<void> {
    const rejected = await save(rejectLabelLinks([noteId], label_id));
    if (!rejected) return;
    offerUndo(
      t(state === 'suggested' ? 'labels.toast.dismissed' : 'labels.toast.removed', { name }),
      rejected.previous,
    );
  }

  return { apply, reject };
}
