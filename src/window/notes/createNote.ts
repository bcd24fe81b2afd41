import { bridge } from '../bridge/index.ts';
import { inBackground } from '../inBackground.ts';
import { getMeetingRecordingState } from '../meetings/recording/meetingRecordingState.ts';
import { i18n } from '../settings/index.ts';
import { getNoteState, openNoteInTree } from './store/index.ts';

let newNoteId: number | null = null;

/** True once, for a note that the user has just made: its title is to take the focus. */
export function takeNewNote(noteId: number): boolean {
  const isNew = noteId === newNoteId;
  if (isNew) newNoteId = null;
  return isNew;
}

/**
 * Saves an untitled note, opens it and records into it, unless a recording runs. Without a folder the service files
 * it under "Personal".
 */
export async function createNoteIn(spaceId: number | null, folderId: number | null): Promise<void> {
  const title = i18n.t('notes.list.untitledNote');
  // Whoever types on at once would press the button again, with each blank
  if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
  const { note } = await bridge.saveNote(title, '', 'personal', null, null, folderId, spaceId);
  if (!note) return;
  newNoteId = note.id;
  openNoteInTree(note);
  if (getMeetingRecordingState().isRecording) return;
  const started = import('./startNoteRecording.ts').then(({ startRecordingForNote }) =>
    startRecordingForNote(note),
  );
  inBackground(started, 'Failed to record into a new note', 'notes');
}

/** In the container that is open. */
export function createNote(): Promise<void> {
  const { activeContext } = getNoteState();
  return createNoteIn(activeContext?.spaceId ?? null, activeContext?.folderId ?? null);
}
