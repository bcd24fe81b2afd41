/*
 * Joins the open note to the stores and commands that its page needs. `OpenNotePane` decides
 * between the unsaved note, the loaded one and an empty busy area. `LoadedNote` then gathers the
 * folder, the calendar event, the recording and the state of the note's action, and hands them to
 * `MeetingNotePage` as props. Edits go into `noteDrafts` and not straight to the bridge, which is
 * why an export flushes them first.
 */
import { useTranslation } from 'react-i18next';
import type { ActionItem, NoteItem } from '../../../shared/bridge/noteRecords.ts';
import type { IpcResult } from '../../../shared/ipcResult.ts';
import { DETAILED_NOTES_KEY } from '../../../shared/storage/builtinActions.ts';
import { bridge } from '../../bridge/index.ts';
import {
  stopMeetingRecording,
  useMeetingRecordingStore,
} from '../../meetings/recording/meetingRecordingStore.ts';
import { hasActionMaterial, isSummaryStale, lacksSummary } from '../../notes/actions/actionMaterial.ts';
import { useNoteActions } from '../../notes/actions/noteActionsStore.ts';
import { runNoteAction } from '../../notes/actions/runNoteAction.ts';
import { folderDisplayName } from '../../notes/folderNames.ts';
import { noteDrafts, useIsSaving, useShownNote } from '../../notes/openNoteDrafts.ts';
import { startRecordingForNote } from '../../notes/startNoteRecording.ts';
import { UNSAVED_NOTE_ID, useFolders, useNoteStore } from '../../notes/store/index.ts';
import { useCalendarEvent } from '../../notes/useCalendarEvent.ts';
import type { NoteCommands } from '../../notes/useNoteCommands.ts';
import { noteActions, useNoteActionState } from '../../reasoning/noteActions/index.ts';
import { ErrorBoundary } from '../ErrorBoundary.tsx';
import { lazyPart } from '../kit/lazyPart.tsx';
import { useToast } from '../kit/toasts/index.ts';
import { MeetingNotePage } from '../meeting/page/MeetingNotePage.tsx';
import { NoteActionPicker } from './actions/NoteActionPicker.tsx';

const UnsavedNotePane = lazyPart(() => import('./UnsavedNotePane.tsx'), 'UnsavedNotePane');

interface OpenNotePaneProps {
  commands: NoteCommands;
  onManageActions(): void;
}

/**
 * These three stand outside the component, so the page gets the same functions at each render. The
 * summary is drafted under the field name `enhanced_content`.
 */
const editTitle = (noteId: number, text: string) => noteDrafts.edit(noteId, 'title', text);
const editContent = (noteId: number, text: string) => noteDrafts.edit(noteId, 'content', text);
const editSummary = (noteId: number, text: string) => noteDrafts.edit(noteId, 'enhanced_content', text);

function LoadedNote({ note, commands, onManageActions }: OpenNotePaneProps & { note: NoteItem }) {
  const { t } = useTranslation();
  const folder = useFolders().find(({ id }) => id === note.folder_id);
  const event = useCalendarEvent(note.calendar_event_id);
  // An empty summary of the event becomes null as well, so what follows has to tell apart only a
  // name and no name.
  const eventName = event?.summary || null;
  // A recording that runs for another note does not count here.
  const isRecording = useMeetingRecordingStore(
    (live) => live.isRecording && live.recordingNoteId === note.id,
  );
  const actionStream = useNoteActionState(note.id);
  // Recognized by its translation key. If the list does not hold it, this is undefined and `run`
  // does nothing.
  const summaryAction = useNoteActions().find(
    ({ translation_key }) => translation_key === DETAILED_NOTES_KEY,
  );
  // The event's name goes along, since the note itself carries only the event's id.
  const run = (action: ActionItem | undefined) => action && void runNoteAction(action, note, eventName);
  // The picker is disabled while an action runs on this note, and also when the note has nothing
  // for an action to work on.
  const canRun = actionStream.status !== 'processing' && hasActionMaterial(note);
  // An empty string counts as no summary: the page then gets no `enhancement` at all, rather than
  // one without content.
  const summary = note.enhanced_content;
  const { toast } = useToast();
  // Handles the failure that an export returns in its result. A result without an error shows
  // nothing.
  const tellFailedExport = ({ error }: IpcResult) => {
    if (error) toast({ title: t('notes.exportFailed'), description: error, variant: 'destructive' });
  };

  // The export of a note is given only its id, so the drafts must be flushed before it, or the
  // last keystrokes could be missing. The transcript is none of the drafted fields and needs no
  // flush.
  return (
    <MeetingNotePage
      note={note}
      onTitleChange={editTitle}
      onContentChange={editContent}
      enhancement={
        summary ? { content: summary, isStale: isSummaryStale(note), onChange: editSummary } : undefined
      }
      isSaving={useIsSaving()}
      isRecording={isRecording}
      onStartRecording={() => startRecordingForNote(note)}
      onStopRecording={() => stopMeetingRecording()}
      onExportNote={(format, shown) =>
        noteDrafts
          .flush()
          .then(() => bridge.exportNote(note.id, format, shown))
          .then(tellFailedExport)
      }
      onExportTranscript={(format) => bridge.exportTranscript(note.id, format).then(tellFailedExport)}
      onDeleteNote={commands.deleteNote}
      folderName={folder ? folderDisplayName(folder, t) : null}
      onMoveToFolder={commands.moveToFolder}
      onCreateFolderAndMove={commands.createFolderAndMove}
      calendarEventName={eventName}
      calendarEventStart={event?.start_time ?? null}
      actionStream={actionStream}
      onStopAction={() => noteActions.stopAction(note.id)}
      onKeepStoppedAction={() => noteActions.keepStoppedAction(note.id)}
      onDiscardStoppedAction={() => noteActions.discardStoppedAction(note.id)}
      onGenerateSummary={() => run(summaryAction)}
      actionPicker={
        <NoteActionPicker
          onRunAction={run}
          onManageActions={onManageActions}
          disabled={!canRun}
          ownOnly={lacksSummary(note)}
        />
      }
    />
  );
}

/** Only this part of the notes is drawn anew at a keystroke. */
export function OpenNotePane(props: OpenNotePaneProps) {
  const note = useShownNote();
  // The unsaved note is known by its reserved id, and this is asked before the loaded note is
  // looked at. Both hooks have to stay above the first return.
  const isUnsaved = useNoteStore(({ activeNoteId }) => activeNoteId === UNSAVED_NOTE_ID);
  if (isUnsaved) return <UnsavedNotePane />;
  // The key gives each note a boundary of its own. Without it an error caught for one note would
  // still stand in place of the next, and component state would carry over. While no note is there
  // yet, the busy area holds the place.
  return note ? (
    <ErrorBoundary key={note.id}>
      <LoadedNote note={note} {...props} />
    </ErrorBoundary>
  ) : (
    <div aria-busy="true" className="h-full" />
  );
}
