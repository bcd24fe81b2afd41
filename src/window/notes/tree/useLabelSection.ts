import { type DragEvent, useMemo, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { LabelItem } from '../../../shared/bridge/labelRecords.ts';
import {
  applyLabelLinks,
  setLabelsSectionOpen,
  undoLabelLinks,
  useLabelStore,
  useLabels,
  useLabelsSectionOpen,
} from '../../labels/labelStore.ts';
import { useLabelFirstHint } from '../../labels/labelToasts.ts';
import { useLabelActions } from '../../labels/useLabelActions.ts';
import { useLabelWrites } from '../../labels/useLabelWrites.ts';
import { listedName } from '../listedName.ts';
import { findLoadedNote, openLabelPane } from '../store/index.ts';
import type { NoteCommands } from '../useNoteCommands.ts';
import { labelSectionRows } from './treeRows.ts';
import { NOTE_DRAG_TYPE } from './useNoteDragAndDrop.ts';

/** The labels in the notes tree. */
export function useLabelSection(
  { offerUndo }: Pick<NoteCommands, 'offerUndo'>,
  draggingNoteId: number | null,
) {
  const { t } = useTranslation();
  const labels = useLabels();
  const isLoaded = useLabelStore(({ loaded }) => loaded);
  const isOpen = useLabelsSectionOpen();
  const actions = useLabelActions();
  const writes = useLabelWrites();
  const offerHint = useLabelFirstHint();
  const [isNaming, setIsNaming] = useState(false);
  const [isProposing, setIsProposing] = useState(false);
  const [dropLabelId, setDropLabelId] = useState<number | null>(null);
  const rows = useMemo(
    () => (isLoaded ? labelSectionRows(labels, { isOpen, isNaming }) : []),
    [isLoaded, labels, isOpen, isNaming],
  );

  function startNaming(): void {
    setLabelsSectionOpen(true);
    setIsNaming(true);
  }

  async function endNaming(name: string | null): Promise<LabelItem | null> {
    setIsNaming(false);
    const label = name ? await writes.create(name) : null;
    if (label) openLabelPane({ kind: 'label', labelId: label.id });
    return label;
  }

  async function labelNote(noteId: number, { id, name }: LabelItem): Promise<void> {
    const labeled = await writes.save(applyLabelLinks([noteId], id));
    if (!labeled) return;
    offerHint();
    const title = listedName(findLoadedNote(noteId), t);
    offerUndo(t('labels.toast.labeled', { title, name }), () => undoLabelLinks(labeled.previous));
  }

  /** Only a note out of the tree can be dropped. It stays where it is. */
  function dropHandlers(label: LabelItem) {
    if (draggingNoteId === null) return {};
    const accept = (event: DragEvent) => {
      event.preventDefault();
      event.dataTransfer.dropEffect = 'copy';
      setDropLabelId(label.id);
    };
    return {
      onDragEnter: accept,
      onDragOver: accept,
      onDragLeave({ currentTarget, relatedTarget }: DragEvent) {
        if (relatedTarget instanceof Node && currentTarget.contains(relatedTarget)) return;
        setDropLabelId((id) => (id === label.id ? null : id));
      },
      onDrop(event: DragEvent) {
        event.preventDefault();
        setDropLabelId(null);
        if (event.dataTransfer.getData(NOTE_DRAG_TYPE) === String(draggingNoteId))
          void labelNote(draggingNoteId, label);
      },
    };
  }

  return {
    rows,
    actions,
    isProposing,
    setIsProposing,
    dropLabelId: draggingNoteId === null ? null : dropLabelId,
    startNaming,
    endNaming,
    dropHandlers,
  };
}
