import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { formatClockTime } from '../../../../shared/home/formats.ts';
import {
  formatDurationLabel,
  meetingStartEpochMs,
  speakersWithTurns,
} from '../../../../shared/meetings/view/index.ts';
import { noteLabelKey } from '../../../../shared/notes/noteKind.ts';
import { NOTE_TRASH_DAYS } from '../../../../shared/storage/noteTrash.ts';
import type { Translate } from '../../../../shared/translate.ts';
import { whenItHappened } from '../../../meetings/note/noteHeading.ts';
import { openSettings } from '../../../panel/panelNavigation.ts';
import { useUiLocale } from '../../../settings/index.ts';
import { formatDate, yearUnlessThis } from '../../kit/dates/dateFormatting.ts';
import { ConfirmDialog } from '../../kit/dialogs/index.ts';
import { NoteHeader } from '../header/NoteHeader.tsx';
import { NoteHeaderLabels } from '../header/NoteHeaderLabels.tsx';
import { NoteExportMenu, NoteFolderPicker, NoteOverflowMenu } from '../header/NoteMenus.tsx';
import { NoteTitle } from '../header/NoteTitle.tsx';
import { ParticipantsEditor } from '../header/ParticipantsEditor.tsx';
import { LiveTranscribeButton } from '../recording/LiveTranscribeButton.tsx';
import { ReprocessDialog } from '../reprocess/ReprocessDialog.tsx';
import type { MeetingNote } from './useMeetingNote.ts';
import { exportOptionsOf, type NoteDialog, useMoreActions } from './useMoreActions.ts';

function factsOf(
  { note, calendarEventStart, transcript, isRecording }: MeetingNote,
  t: Translate,
  locale: string,
) {
  const firstWordAt = meetingStartEpochMs(transcript.segments, transcript.audioOrigin);
  const { date, hasTime } = whenItHappened(calendarEventStart, firstWordAt, note.created_at);
  const seconds = isRecording ? 0 : transcript.seconds;
  return [
    t(noteLabelKey('kind', note)),
    date &&
      formatDate(date, locale, { weekday: 'short', month: 'short', day: 'numeric', ...yearUnlessThis(date) }),
    date && hasTime && formatClockTime(date, locale),
    seconds > 0 && formatDurationLabel(seconds, t),
  ].filter((fact) => typeof fact === 'string');
}

/** The header of the page, and the dialogs that its menu opens. */
export function PageHeading({ page, onLeaveTitle }: { page: MeetingNote; onLeaveTitle(): void }) {
  const { note, pass, rebuild, contents } = page;
  const { t } = useTranslation();
  const [dialog, setDialog] = useState<NoteDialog | null>(null);
  const close = () => setDialog(null);
  const moreActions = useMoreActions(page, setDialog);
  return (
    <>
      <NoteHeader
        facts={factsOf(page, t, useUiLocale())}
        isRecording={page.isRecording}
        title={
          <NoteTitle
            title={note.title}
            label={t(noteLabelKey('titlePlaceholder', note))}
            onChange={(title) => page.onTitleChange(note.id, title)}
            onEnter={onLeaveTitle}
          />
        }
        people={
          <ParticipantsEditor
            participants={page.participants}
            speakers={speakersWithTurns(page.transcript.roster)}
          />
        }
        calendarEventName={page.calendarEventName}
        folder={<NoteFolderPicker {...page} />}
        labels={<NoteHeaderLabels noteId={note.id} />}
        consentNoted={Boolean(note.consent_acknowledged_at)}
        isSaving={page.isSaving}
        controls={
          <>
            <LiveTranscribeButton
              isRecording={page.isRecording}
              isProcessing={page.aftermath === 'finishing'}
              idleLabel={t(contents.hasTranscript ? 'notes.editor.resume' : 'notes.editor.record')}
              onStart={page.onStartRecording}
              onStop={page.onStopRecording}
            />
            <NoteExportMenu options={exportOptionsOf(page, t)} />
            <NoteOverflowMenu groups={moreActions} />
          </>
        }
        status={rebuild.undo ? { kind: 'notice', message: t('notes.transcript.rebuilt') } : pass.describe(t)}
        onUndo={rebuild.undo}
        onDismissStatus={rebuild.undo ? rebuild.forget : pass.dismissNotice}
      />
      <ReprocessDialog
        open={dialog === 'reprocess'}
        onOpenChange={close}
        noteId={note.id}
        onQueued={() => {
          rebuild.remember();
          pass.markQueued();
        }}
        onDownloadModels={() => openSettings('models')}
      />
      <ConfirmDialog
        open={dialog === 'delete'}
        onOpenChange={close}
        variant="destructive"
        title={t(contents.isMeeting ? 'notes.editor.deleteMeetingTitle' : 'notes.editor.deleteNoteTitle')}
        description={t('notes.editor.deleteDescription', { days: NOTE_TRASH_DAYS })}
        confirmText={t('notes.editor.deleteConfirm')}
        onConfirm={() => page.onDeleteNote(note.id)}
      />
    </>
  );
}
