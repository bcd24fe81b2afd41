/*
 * Runs one edit over the ticked notes of a label's page and then settles both the selection and
 * the message to the user. The label writes go through `save`, which reports its own failure and
 * answers null, so what follows each of them happens only on success. Rejecting and adding a label
 * keep the `previous` links from the answer and hand them to the undo toast. Moving and
 * reprocessing work with a count of notes instead, as a part of them may succeed.
 */
import { useTranslation } from 'react-i18next';
import type { LabelItem } from '../../../shared/bridge/labelRecords.ts';
import type { FolderItem } from '../../../shared/bridge/noteRecords.ts';
import { DEFAULT_REDO } from '../../../shared/meetings/audioMeta.ts';
import { bridge } from '../../bridge/index.ts';
import { countDone } from '../../countDone.ts';
import { folderDisplayName } from '../../notes/folderNames.ts';
import { useMoveNotes } from '../../notes/useMoveNotes.ts';
import { useToast } from '../../ui/kit/toasts/index.ts';
import { applyLabelLinks, rejectLabelLinks } from '../labelStore.ts';
import { useLabelUndoToast } from '../labelToasts.ts';
import { useLabelWrites } from '../useLabelWrites.ts';
import type { NoteSelection } from './useNoteSelection.ts';

/** What can be done to several notes of a label's page at once. A failure leaves them selected. */
export function useBulkEdit(label: LabelItem, selection: NoteSelection) {
  const { t } = useTranslation();
  const { toast } = useToast();
  const { save } = useLabelWrites();
  const offerUndo = useLabelUndoToast();
  const moveNotes = useMoveNotes();
  // Taken anew at each render, so an edit under way keeps the ids it started with even if the user
  // ticks others meanwhile.
  const selected = [...selection.ids];

  // Takes its ids from the caller, yet clears the whole selection, also when `noteIds` is only a
  // part of it.
  async function confirm(noteIds: number[]): Promise<void> {
    if (await save(applyLabelLinks(noteIds, label.id))) selection.clear();
  }

  // Shared by `dismiss` and `remove`: the write is the same, and only the toast's wording and the
  // source of the ids differ.
  async function reject(noteIds: number[], toastKey: string): Promise<void> {
    const rejected = await save(rejectLabelLinks(noteIds, label.id));
    if (!rejected) return;
    selection.clear();
    offerUndo(t(toastKey, { count: noteIds.length, name: label.name }), rejected.previous);
  }

  // Here `id` is the label to add, not the page's own. The notes stay ticked afterwards, so
  // another edit can follow.
  async function addLabel({ id, name }: LabelItem): Promise<void> {
    const labeled = await save(applyLabelLinks(selected, id));
    if (labeled) offerUndo(t('labels.toast.labeledMany', { count: selected.length, name }), labeled.previous);
  }

  // With 5 notes selected and a count of 3, the toast says 3 in its destructive variant and the
  // selection is cleared; a count of 0 keeps it. For a folder in a shared space no toast is shown
  // from here.
  async function moveTo(folder: FolderItem): Promise<void> {
    const count = await moveNotes(selected, folder);
    const title = t('labels.edit.moved', { count, folder: folderDisplayName(folder, t) });
    if (!folder.shared_space_id)
      toast({ title, variant: count < selected.length ? 'destructive' : 'default' });
    if (count > 0) selection.clear();
  }

  function tellQueued(count: number, skipped = 0): void {
    const secondaryDescription =
      skipped > 0 ? t('labels.edit.reprocessSkipped', { count: skipped }) : undefined;
    toast({ title: t('labels.edit.reprocessQueued', { count }), secondaryDescription });
    selection.clear();
  }

  async function reprocess(): Promise<void> {
    // Notes not counted as done are told as skipped: 5 selected and a count of 3 gives 2.
    const count = await countDone(selected, (id) => bridge.reprocessMeetingNote(id, { redo: DEFAULT_REDO }));
    tellQueued(count, selected.length - count);
  }

  return {
    confirm,
    dismiss: (noteIds: number[]) => reject(noteIds, 'labels.toast.dismissedMany'),
    remove: () => reject(selected, 'labels.toast.removedMany'),
    addLabel,
    moveTo,
    reprocess,
    tellQueued,
  };
}
