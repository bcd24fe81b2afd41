/*
 * Holds the state behind a label's dialogs and carries out what they decide. Deleting and merging
 * first open a confirmation, and only its `onConfirm` starts the write; renaming, colour and
 * automatic use are written at once. All writes go through `save`, which tells the user of a
 * failure and answers null, so the steps for a vanished label run on success alone. The hook
 * returns the dialog state along with the actions, for the caller to render.
 */
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { LabelColor, LabelItem } from '../../shared/bridge/labelRecords.ts';
import { useDialogs } from '../ui/kit/dialogs/index.ts';
import { useToast } from '../ui/kit/toasts/index.ts';
import { deleteLabelRecord, mergeLabelRecords, updateLabelRecord } from './labelStore.ts';
import { useLabelWrites } from './useLabelWrites.ts';

export interface LabelDetailsRequest {
  /** Null for a new one. */
  label: LabelItem | null;
  /**
   * Tells which field the request is about; `openDetails` falls back to the name.
   */
  focus: 'name' | 'kbSpace';
}

export type LabelActions = ReturnType<typeof useLabelActions>;

/** All that the user can do to a label. Whoever offers it shows `LabelDialogs` too. */
export function useLabelActions(onDeleted?: (label: LabelItem) => void) {
  const { t } = useTranslation();
  const { toast } = useToast();
  const { save } = useLabelWrites();
  const { confirmDialog, showConfirmDialog, hideConfirmDialog } = useDialogs();
  const [details, setDetails] = useState<LabelDetailsRequest | null>(null);

  // Shared by delete and merge. The caller hears of it before the toast appears, and gets the
  // label as it was before the write.
  function tellGone(label: LabelItem, title: string): void {
    onDeleted?.(label);
    toast({ title });
  }

  // Name and count are read when the dialog opens, so its texts and the final toast speak of the
  // label as the user saw it then.
  function requestDelete(label: LabelItem): void {
    const { id, name, applied_count: count } = label;
    showConfirmDialog({
      title: t('labels.delete.title', { name }),
      description: t('labels.delete.description', { count }),
      confirmText: t('labels.delete.confirm'),
      variant: 'destructive',
      async onConfirm() {
        if (await save(deleteLabelRecord(id))) tellGone(label, t('labels.delete.done', { name }));
      },
    });
  }

  // The source is the label that disappears: it is the one passed to `onDeleted`, while the target
  // remains. Swapping the two would tell the caller that the wrong label is gone.
  function requestMerge(source: LabelItem, target: LabelItem): void {
    const names = { source: source.name, target: target.name };
    showConfirmDialog({
      title: t('labels.merge.title', names),
      description: t('labels.merge.description', names),
      confirmText: t('labels.merge.confirm'),
      async onConfirm() {
        if (await save(mergeLabelRecords(source.id, target.id)))
          tellGone(source, t('labels.merge.done', names));
      },
    });
  }

  // An empty or unchanged name sends nothing: " Sales " for a label called "Sales" trims to the
  // same text and ends here.
  async function rename(label: LabelItem, text: string): Promise<void> {
    const name = text.trim();
    if (name && name !== label.name) await save(updateLabelRecord(label.id, { name }));
  }

  return {
    details,
    confirmation: { ...confirmDialog, onOpenChange: hideConfirmDialog },
    openDetails: (label: LabelItem | null, focus: LabelDetailsRequest['focus'] = 'name') =>
      setDetails({ label, focus }),
    closeDetails: () => setDetails(null),
    requestDelete,
    requestMerge,
    rename,
    // Like `setAutoApply`, returns the promise of `save`, which gives null after a failure that
    // the user has already been told of.
    setColor: ({ id }: LabelItem, color: LabelColor) => save(updateLabelRecord(id, { color })),
    setAutoApply: ({ id }: LabelItem, autoApply: boolean) => save(updateLabelRecord(id, { autoApply })),
  };
}
