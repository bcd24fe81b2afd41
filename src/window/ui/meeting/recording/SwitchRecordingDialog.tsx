/*
 * Asks whether to end the running recording in favour of another note, for as long as the switch
 * store holds a question. Confirming answers true, and any other way of closing answers false.
 */
import { useTranslation } from 'react-i18next';
import { answerRecordingSwitch, useRecordingSwitch } from '../../../meetings/recording/recordingSwitch.ts';
import { ConfirmDialog } from '../../kit/dialogs/index.ts';
import { useListedName } from './useListedName.ts';

export function SwitchRecordingDialog() {
  const { t } = useTranslation();
  const question = useRecordingSwitch((state) => state.question);
  // Called without a question too, as hooks must be. Both names are then empty strings, which is
  // why `||` and not `??` brings in the untitled label below.
  const running = useListedName(question?.running.noteId, question?.running.noteTitle);
  const next = useListedName(question?.next.noteId, question?.next.noteTitle);
  const untitled = t('notes.editor.untitled');
  const titles = { running: running || untitled, next: next || untitled };
  return (
    <ConfirmDialog
      open={question !== null}
      onOpenChange={() => answerRecordingSwitch(false)}
      title={t('notes.meeting.switch.title', titles)}
      description={t('notes.meeting.switch.description', titles)}
      cancelText={t('notes.meeting.switch.stay')}
      confirmText={t('notes.meeting.switch.confirm')}
      onConfirm={() => answerRecordingSwitch(true)}
    />
  );
}
