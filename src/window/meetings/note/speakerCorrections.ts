// Renaming a voice that the application had named by itself changes other meetings too. These tell of that.
import type {
  SpeakerCorrection,
  SpeakerCorrectionUndoResult,
} from '../../../shared/bridge/speakerRecords.ts';
import type { Translate } from '../../../shared/translate.ts';
import type { ToastOptions } from '../../ui/kit/toasts/index.ts';
import { isTranscriptBusyRefusal } from '../reprocess/index.ts';

/** Of one renaming, which has a record for each of the person's voices. */
export interface CorrectionNotice extends Omit<SpeakerCorrection, 'id'> {
  ids: number[];
}

const sumOf = (counts: number[]): number => counts.reduce((sum, count) => sum + count, 0);
export const counted = (count: number, locale: string) => ({
  count,
  formatted: count.toLocaleString(locale),
});

export function mergeSpeakerCorrections(
  answers: ReadonlyArray<SpeakerCorrection | null | undefined>,
): CorrectionNotice | null {
  const records = answers.flatMap((record) => record ?? []);
  const [first] = records;
  if (!first) return null;
  const notes = new Map<number, SpeakerCorrection['notes'][number]>();
  for (const note of records.flatMap((record) => record.notes)) {
    const known = notes.get(note.noteId);
    if (!known || (known.action === 'review' && note.action === 'switched')) notes.set(note.noteId, note);
  }
  return {
    ids: records.map(({ id }) => id),
    fromName: first.fromName,
    toName: first.toName,
    switched: sumOf(records.map(({ switched }) => switched)),
    review: sumOf(records.map(({ review }) => review)),
    notes: [...notes.values()],
  };
}

export function correctionToastTitle(
  { switched, review }: CorrectionNotice,
  t: Translate,
  locale: string,
): string | null {
  if (switched <= 0)
    return review > 0 ? t('notes.speaker.correction.reviewOnly', counted(review, locale)) : null;
  const fixed = t('notes.speaker.correction.fixed', counted(switched, locale));
  return review > 0 ? `${fixed} · ${t('notes.speaker.correction.toReview', counted(review, locale))}` : fixed;
}

/** Null stands for a call that failed. */
export function undoResultToast(
  answers: ReadonlyArray<SpeakerCorrectionUndoResult | null>,
  t: Translate,
  locale: string,
): ToastOptions {
  const done = answers.flatMap((answer) => (answer?.success ? answer : []));
  // Another name for the voice has taken it back meanwhile
  const isGone = answers.every((answer) => answer?.success === false && answer.error === 'not-found');
  if (!isGone && done.length < answers.length && sumOf(done.map(({ restored }) => restored)) === 0) {
    const isBusy = answers.some(isTranscriptBusyRefusal);
    const title = t(isBusy ? 'notes.transcript.busy.refused' : 'notes.speaker.correction.undoFailed');
    return { title, variant: 'destructive' };
  }
  const skipped = sumOf(done.map((answer) => answer.skipped));
  return {
    title: t('notes.speaker.correction.undone'),
    ...(skipped > 0 && { description: t('notes.speaker.correction.skipped', counted(skipped, locale)) }),
  };
}
