import { rememberNoteTab } from '../../shared/meetings/view/index.ts';
import { storageTroubleOf } from '../../shared/storage/storageTrouble.ts';
import { bridge } from '../bridge/index.ts';
import { inBackground } from '../inBackground.ts';
import { getMeetingRecordingState } from '../meetings/recording/meetingRecordingState.ts';
import { i18n } from '../settings/index.ts';
import { takesNotes } from './folderNames.ts';
import { getNoteState, type NoteContainer, openNoteInTree } from './store/index.ts';
import { catchTyping, dropTyping, sendTypingTo } from './typedAhead.ts';

/**
 * Saves an untitled note, opens it to be written on and records into it, unless a recording runs. Without a folder the
 * service files it under "Personal".
 */
export async function createNoteIn(spaceId: number | null, folderId: number | null): Promise<void> {
  const [title, label] = [i18n.t('notes.list.untitledNote'), i18n.t('notes.list.newNote')];
  const begun = { identity: crypto.randomUUID(), title, content: '', folderId, spaceId };
  catchTyping(label);
  const made = await bridge.writeNewNote(begun).catch((failure) => {
    if (storageTroubleOf(failure)) return null;
    dropTyping();
    throw failure;
  });
  if (!made) {
    const { openUnsavedNote } = await import('./unsavedNote.ts');
    return inBackground(openUnsavedNote(begun, label), 'Failed to store a new note', 'notes');
  }
  const { note } = made;
  if (!note) return dropTyping();
  rememberNoteTab(note.id, 'notes');
  openNoteInTree(note);
  sendTypingTo(note.id);
  if (getMeetingRecordingState().isRecording) return;
  const started = import('./startNoteRecording.ts').then(({ startRecordingForNote }) =>
    startRecordingForNote(note),
  );
  inBackground(started, 'Failed to record into a new note', 'notes');
}

/** The folder that the user is in, or whose note he has open. A list of notes from all folders is no place. */
function placeOfUser(): NoteContainer | null {
  const { activeNoteId, activeNote, activeView, labelPane, activeContext, folders } = getNoteState();
  if (activeNoteId === null && (activeView || labelPane)) return null;
  const place =
    activeNoteId !== null && activeNote
      ? { spaceId: activeNote.space_id, folderId: activeNote.folder_id }
      : activeContext;
  const folder = folders.find(({ id }) => id === place?.folderId);
  return folder && !takesNotes(folder) ? null : place;
}

/** Where the user is among his notes, if that takes notes. */
export function createNote(): Promise<void> {
  const place = placeOfUser();
  return createNoteIn(place?.spaceId ?? null, place?.folderId ?? null);
}
