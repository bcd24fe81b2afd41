/*
 * Offers two messages for labelling: a hint that is shown once, and a notice with an undo that
 * puts earlier links back through the store. Both hooks return stable callbacks for the view to
 * call after the change.
 */
import { useCallback } from 'react';
import { useTranslation } from 'react-i18next';
import type { LabelItem, LabelLinkSnapshot } from '../../shared/bridge/labelRecords.ts';
import { readFlag, writePreference } from '../preferences.ts';
import { useToast, useUndoToast } from '../ui/kit/toasts/index.ts';
import { getLabelsSnapshot, undoLabelLinks } from './labelStore.ts';

const HINT_SEEN = 'labels.firstHintSeen';
const EXAMPLES_BEFORE_HINT = 2;

/**
 * The examples of all labels are added up, so two labels with one each are enough.
 */
export const shouldShowFirstHint = (labels: readonly LabelItem[], seen: boolean): boolean =>
  !seen && labels.reduce((sum, { examples }) => sum + examples, 0) >= EXAMPLES_BEFORE_HINT;

/** Call its answer after the user has put a label on a note. */
export function useLabelFirstHint(): () => void {
  const { t } = useTranslation();
  const { toast } = useToast();
  return useCallback(() => {
    // Labels and flag are read at the moment of the call, not when the view was drawn.
    if (!shouldShowFirstHint(getLabelsSnapshot(), readFlag(HINT_SEEN))) return;
    writePreference(HINT_SEEN, true);
    toast({ title: t('labels.hint.title'), description: t('labels.hint.description'), duration: 10_000 });
  }, [t, toast]);
}

export function useLabelUndoToast(): (title: string, snapshots: LabelLinkSnapshot[] | undefined) => void {
  const offerUndo = useUndoToast();
  return useCallback((title, snapshots) => offerUndo(title, () => undoLabelLinks(snapshots)), [offerUndo]);
}
