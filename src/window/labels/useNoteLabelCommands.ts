import { useTranslation } from 'react-i18next';
import type { LabelColor, NoteLabelLink } from '../../shared/bridge/labelRecords.ts';
import { useToast } from '../ui/kit/toasts/index.ts';
import { applyLabelLinks, createLabelRecord, rejectLabelLinks } from './labelStore.ts';
import { useLabelFirstHint, useLabelUndoToast } from './labelToasts.ts';

export type NoteLabelCommands = ReturnType<typeof useNoteLabelCommands>;

/** What the user can do with the labels of one note. Each tells of its own failure. */
export function useNoteLabelCommands(noteId: number) {
  const { t } = useTranslation();
  const { toast } = useToast();
  const hint = useLabelFirstHint();
  const offerUndo = useLabelUndoToast();
  const tellUnsaved = () => void toast({ title: t('labels.errors.couldNotSave'), variant: 'destructive' });

  async function apply(labelId: number): Promise<void> {
    if ((await applyLabelLinks([noteId], labelId)).success) hint();
    else tellUnsaved();
  }

  async function reject({
    label_id,
    name,
    state,
  }: Pick<NoteLabelLink, 'label_id' | 'name' | 'state'>): Promise<void> {
    const { success, previous } = await rejectLabelLinks([noteId], label_id);
    if (!success) return tellUnsaved();
    offerUndo(
      t(state === 'suggested' ? 'labels.toast.dismissed' : 'labels.toast.removed', { name }),
      previous,
    );
  }

  async function create(name: string, color: LabelColor): Promise<void> {
    const { success, label, error = 'LABEL_NAME_REQUIRED' } = await createLabelRecord({ name, color });
    if (success && label) return apply(label.id);
    const description = t(`labels.errors.${error}`, { defaultValue: '' });
    toast({ title: t('labels.errors.couldNotCreate'), description, variant: 'destructive' });
  }

  return { apply, reject, create };
}
