/*
 * Announces in a toast what a speaker correction changed in other meetings, with one action to
 * undo it and one to view the affected notes. The hook merges the corrections it is given into a
 * single notice, and that same object is handed to the toast's buttons, the dialog and the undo.
 * The caller has to render the returned dialog, since viewing only sets state here. A ref holds
 * the id of the current toast, which limits the undo to the newest notice and to one run.
 */
import { useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { SpeakerCorrection } from '../../../../shared/bridge/speakerRecords.ts';
import { bridge } from '../../../bridge/index.ts';
import {
  type CorrectionNotice,
  correctionToastTitle,
  mergeSpeakerCorrections,
  undoResultToast,
} from '../../../meetings/note/speakerCorrections.ts';
import { openNote } from '../../../panel/panelNavigation.ts';
import { useUiLocale } from '../../../settings/index.ts';
import { formatShortDate } from '../../kit/dates/dateFormatting.ts';
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogHeader,
  DialogTitle,
} from '../../kit/dialogs/index.ts';
import { ToastActionButton, useToast } from '../../kit/toasts/index.ts';
import './speakers.css';

const CORRECTION_TOAST_MS = 10_000;

interface CorrectionProps {
  correction: CorrectionNotice;
}

function CorrectionNotesList({
  correction,
  onOpenNote,
}: CorrectionProps & { onOpenNote(noteId: number): void }) {
  const { t } = useTranslation();
  const locale = useUiLocale();
  // Notes that were switched name the speaker they were switched to; the rest are marked as
  // needing a look. Both kinds open on a click.
  return (
    <div className="kit-scroll -mx-2.5 min-h-0">
      {correction.notes.map(({ noteId, title, createdAt, action }) => (
        <button key={noteId} type="button" className="person-row" onClick={() => onOpenNote(noteId)}>
          <span className="grid flex-1">
            <span className="truncate font-medium">
              <bdi>{title || t('home.meeting.untitledMeeting')}</bdi>
            </span>
            <span className="text-muted-foreground text-xs">{formatShortDate(createdAt, locale)}</span>
          </span>
          {action === 'switched' ? (
            <span className="text-muted-foreground text-xs">
              {t('notes.speaker.correction.switchedTo', { name: correction.toName })}
            </span>
          ) : (
            <span className="text-xs underline decoration-dashed underline-offset-3">
              {t('notes.speaker.correction.needsReview')}
            </span>
          )}
        </button>
      ))}
    </div>
  );
}

function SpeakerCorrectionDialog({ correction, onClose }: CorrectionProps & { onClose(): void }) {
  const { t } = useTranslation();
  const { fromName: from, toName: to } = correction;
  async function open(noteId: number): Promise<void> {
    // The dialog closes before the note is read, so a slow answer doesn't leave it standing. If
    // reading fails, the note is still opened, just without a folder.
    onClose();
    const note = await bridge.getNote(noteId).catch(() => null);
    openNote(noteId, note?.folder_id);
  }
  return (
    <Dialog open onOpenChange={onClose}>
      <DialogContent className="flex max-h-[80vh] flex-col">
        <DialogHeader>
          <DialogTitle>{t('notes.speaker.correction.title')}</DialogTitle>
          <DialogDescription>{t('notes.speaker.correction.description', { from, to })}</DialogDescription>
        </DialogHeader>
        <CorrectionNotesList correction={correction} onOpenNote={open} />
      </DialogContent>
    </Dialog>
  );
}

/** Tells what a renaming did to other meetings, and offers to look at them or to put them back. */
export function useSpeakerCorrectionNotices() {
  const { t } = useTranslation();
  const locale = useUiLocale();
  const { toast, dismiss } = useToast();
  const [viewed, setViewed] = useState<CorrectionNotice | null>(null);
  // A ref and not state, because a click must compare with the value of that moment, not with the
  // one from the render that made its button.
  const toastId = useRef<string>(undefined);

  async function undo(notice: CorrectionNotice, id: string): Promise<void> {
    // The button stays for a moment while its toast leaves
    if (toastId.current !== id) return;
    // Cleared before the first wait, so a second press on the same button ends at the check above
    // and no record is undone twice.
    toastId.current = undefined;
    dismiss(id);
    // The dialog closes only if it shows the notice being undone; one opened for another notice
    // stays.
    setViewed((shown) => (shown === notice ? null : shown));
    // Records are undone one after another, in the order of the notice. A failed call counts as
    // null and doesn't stop the rest: if the second of three fails, the answers are the first
    // result, null and the third result.
    const answers = [];
    for (const recordId of notice.ids)
      answers.push(await bridge.speakerCorrectionUndo({ id: recordId }).catch(() => null));
    toast(undoResultToast(answers, t, locale));
  }

  function announce(corrections: ReadonlyArray<SpeakerCorrection | null | undefined>): void {
    const notice = mergeSpeakerCorrections(corrections);
    const title = notice && correctionToastTitle(notice, t, locale);
    // Without a notice or a title nothing is shown, and an earlier toast keeps its place and its
    // undo.
    if (!title) return;
    // The new toast takes over from the last one, whose undo would be refused from now on anyway.
    if (toastId.current) dismiss(toastId.current);
    // The undo button reads the id that is assigned just below. That works because the handler
    // runs on a click, after the toast has returned its id.
    const action = (
      <span className="flex gap-1">
        <ToastActionButton onClick={() => undo(notice, id)}>{t('app.toasts.undo')}</ToastActionButton>
        <ToastActionButton onClick={() => setViewed(notice)}>
          {t('notes.speaker.correction.view')}
        </ToastActionButton>
      </span>
    );
    const id = toast({ title, action, duration: CORRECTION_TOAST_MS });
    toastId.current = id;
  }

  return {
    announce,
    dialog: viewed && <SpeakerCorrectionDialog correction={viewed} onClose={() => setViewed(null)} />,
  };
}
