import { useTranslation } from 'react-i18next';
import { noteLabelKey } from '../../shared/notes/noteKind.ts';
import { bridge } from '../bridge/index.ts';
import { useToast, useUndoToast } from '../ui/kit/toasts/index.ts';
import { findPrivateSpace, folderDisplayName } from './folderNames.ts';
import { holdNote } from './heldNotes.ts';
import { listedName } from './listedName.ts';
import { mutationErrorKey } from './mutationErrors.ts';
import { noteDrafts } from './openNoteDrafts.ts';
import { stopRecordingBeforeDelete } from './startNoteRecording.ts';
import {
  containerOf,
  createFolderInSpace,
  enterContainer,
  findLoadedNote,
  getActiveNoteId,
  getNoteState,
  type NoteContainer,
  openNoteInTree,
  refreshViewCounts,
} from './store/index.ts';
import { typeInto } from './typedAhead.ts';
import { useAttempt } from './useAttempt.ts';

export type NoteCommands = ReturnType<typeof useNoteCommands>;

const findFolder = (folderId: number | null) => getNoteState().folders.find(({ id }) => id === folderId);

/** It would come into a folder of a team, from elsewhere. */
const isNewToOthers = (noteId: number, folderId: number | null): boolean =>
  Boolean(findFolder(folderId)?.shared_space_id) && findLoadedNote(noteId)?.folder_id !== folderId;

/** What the user can do with a note, from the tree and from its page. Each tells of its own failure. */
export function useNoteCommands() {
  const { t } = useTranslation();
  const { toast } = useToast();
  const attempt = useAttempt();
  const offerUndo = useUndoToast();
  const titleOf = (noteId: number) => listedName(findLoadedNote(noteId), t);

  async function deleteNote(noteId: number): Promise<void> {
    // In Recently deleted it takes no more writes, and an undo is to bring back all that was typed
    await noteDrafts.flush();
    const recordOn = await stopRecordingBeforeDelete(({ id }) => id === noteId);
    const title = titleOf(noteId);
    const wasOpen = getActiveNoteId() === noteId;
    if (!(await attempt(bridge.deleteNote(noteId), 'notes.trash.couldNotMove'))) return recordOn();
    offerUndo(t('notes.trash.moved', { title }), async () => {
      const restored = await attempt(bridge.restoreNote(noteId), 'notes.trash.couldNotRestore');
      void refreshViewCounts();
      if (!restored?.note) return;
      if (wasOpen) {
        openNoteInTree(restored.note);
        typeInto(noteId, title);
      }
      await recordOn();
    });
  }

  /** Answers whether it was moved. The tree follows the open note. */
  async function moveNote(noteId: number, { spaceId, folderId }: NoteContainer): Promise<boolean> {
    const moving = bridge.updateNote(noteId, { folder_id: folderId, space_id: spaceId });
    const moved = await attempt(
      moving,
      noteLabelKey('couldNotMove', findLoadedNote(noteId)),
      mutationErrorKey,
    );
    if (moved && getActiveNoteId() === noteId) enterContainer(spaceId, folderId);
    return moved !== null;
  }

  async function moveNoteWithUndo(noteId: number, target: NoteContainer): Promise<void> {
    const note = findLoadedNote(noteId);
    const title = titleOf(noteId);
    const movedTo = (folderId: number | null) => {
      const folder = findFolder(folderId);
      return t('notes.spaces.moved', {
        title,
        target: folder ? folderDisplayName(folder, t) : t('notes.spaces.personal'),
      });
    };
    // Others read it there at their next sync, and keep it: whoever has moved it by mistake can still take it back
    const release = isNewToOthers(noteId, target.folderId) ? await holdNote(noteId) : undefined;
    if (!(await moveNote(noteId, target)) || !note) return release?.();
    async function moveBack(origin: NoteContainer): Promise<void> {
      const isFolderGone = origin.folderId !== null && !findFolder(origin.folderId);
      const isBack = await moveNote(noteId, isFolderGone ? { ...origin, folderId: null } : origin);
      if (isBack && isFolderGone) toast({ title: movedTo(null) });
    }
    offerUndo(movedTo(target.folderId), () => moveBack(containerOf(note)), {
      ...(release && { description: t('notes.sharing.othersRead') }),
      onSettled: release,
    });
  }

  /** Its page shows the folder. Where others read there, that is told, too, and can be taken back. */
  async function moveToFolder(noteId: number, folderId: number): Promise<void> {
    const folder = findFolder(folderId);
    const move = isNewToOthers(noteId, folderId) ? moveNoteWithUndo : moveNote;
    if (folder) await move(noteId, { spaceId: folder.space_id, folderId });
  }

  async function createFolderAndMove(noteId: number, name: string): Promise<void> {
    const spaceId = findLoadedNote(noteId)?.space_id ?? findPrivateSpace(getNoteState().spaces)?.id;
    if (spaceId === undefined) return;
    const made = await attempt(
      createFolderInSpace(name, spaceId),
      'notes.folders.couldNotCreate',
      mutationErrorKey,
    );
    if (made?.folder) await moveNote(noteId, { spaceId: made.folder.space_id, folderId: made.folder.id });
  }

  return { deleteNote, moveNoteWithUndo, moveToFolder, createFolderAndMove, offerUndo };
}
