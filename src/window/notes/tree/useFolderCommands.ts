/*
 * Gives the tree its folder commands: creating, renaming, deleting and sharing, each run through
 * `attempt` with its own failure text. Deleting and sharing first open a dialog and do their work
 * when it is confirmed. Deletion takes the most care: drafts are saved and a recording in the
 * folder is stopped beforehand, and the recording is taken up again if the deletion fails or is
 * undone.
 */
import { useTranslation } from 'react-i18next';
import type { FolderItem } from '../../../shared/bridge/noteRecords.ts';
import { NOTE_TRASH_DAYS } from '../../../shared/storage/noteTrash.ts';
import { useSyncStatus } from '../../account/syncStatus.ts';
import { bridge } from '../../bridge/index.ts';
import type { ShowConfirmDialog } from '../../ui/kit/dialogs/index.ts';
import { useToast, useUndoToast } from '../../ui/kit/toasts/index.ts';
import { mutationErrorKey, sharingErrorKey } from '../mutationErrors.ts';
import { noteDrafts } from '../openNoteDrafts.ts';
import { stopRecordingBeforeDelete } from '../startNoteRecording.ts';
import { createFolderInSpace, deleteFolderById, renameFolderById, setActiveContext } from '../store/index.ts';
import { useAttempt } from '../useAttempt.ts';
import { useTrashCommands } from '../useTrashCommands.ts';
import { folderSharingInfo } from './folderSharing.ts';

/** What the user can do with a folder. Each tells of its own failure. */
export function useFolderCommands(confirm: ShowConfirmDialog) {
  const { t } = useTranslation();
  const { toast } = useToast();
  const attempt = useAttempt();
  const offerUndo = useUndoToast();
  const { bringBack } = useTrashCommands();
  const syncStatus = useSyncStatus();
  const sharingOf = (folder: FolderItem) => folderSharingInfo(folder, syncStatus);

  function describeDeletion(folder: FolderItem, count: number): string {
    const { name } = folder;
    const days = NOTE_TRASH_DAYS;
    const { shared, teamName: team } = sharingOf(folder);
    // The shared text comes first and leaves the count out; a shared folder whose team is unknown
    // gets the ordinary texts.
    if (shared && team) return t('notes.sharing.deleteDescription', { name, team, days });
    // An empty folder is described without the days in the trash, as it has no notes to keep
    // there.
    return count > 0
      ? t('notes.folders.deleteDescription', { name, count, days })
      : t('notes.folders.deleteDescriptionEmpty', { name });
  }

  return {
    sharingOf,

    async create(name: string, spaceId: number): Promise<FolderItem | undefined> {
      const made = await attempt(
        createFolderInSpace(name, spaceId),
        'notes.folders.couldNotCreate',
        mutationErrorKey,
      );
      // The new folder is opened once it is known to exist; after a failure the user stays where
      // he was.
      if (made?.folder) setActiveContext(spaceId, made.folder.id);
      return made?.folder;
    },

    rename: (folder: FolderItem, name: string) =>
      attempt(renameFolderById(folder.id, name), 'notes.folders.couldNotRename', mutationErrorKey),

    askToDelete(folder: FolderItem, count: number): void {
      confirm({
        title: t('notes.folders.deleteTitle'),
        description: describeDeletion(folder, count),
        confirmText: t('notes.folders.deleteConfirm'),
        variant: 'destructive',
        async onConfirm() {
          // Goes first, so that the last words typed are stored before their note is moved to the
          // trash.
          await noteDrafts.flush();
          // Stops a recording if its note lies in this folder. What comes back takes the recording
          // up again, so each way on from here has to decide whether to call it.
          const recordOn = await stopRecordingBeforeDelete(({ folder_id }) => folder_id === folder.id);
          const deleted = await attempt(
            deleteFolderById(folder.id),
            'notes.folders.couldNotDelete',
            mutationErrorKey,
          );
          // The notes are still there, so the recording can go on.
          if (!deleted) return recordOn();
          // Without ids there is nothing to bring back, and no undo is offered.
          const { noteIds = [] } = deleted;
          // The first of them brings the folder back
          if (noteIds.length > 0)
            offerUndo(t('notes.trash.moved', { title: folder.name }), async () => {
              // Recording goes on if at least one note has come back; with none restored it stays
              // off.
              if ((await bringBack(noteIds)) > 0) await recordOn();
            });
        },
      });
    },

    askToShare(folder: FolderItem): void {
      const { name } = folder;
      // The team is looked up when the dialog opens, and the title does without it where it is not
      // known.
      const team = sharingOf(folder).teamName;
      confirm({
        title: team
          ? t('notes.sharing.confirmTitle', { name, team })
          : t('notes.sharing.confirmTitleNoTeam', { name }),
        description: t('notes.sharing.confirmDescription'),
        confirmText: t('notes.sharing.confirm'),
        async onConfirm() {
          const shared = await attempt(
            bridge.syncShareFolder(folder.id),
            'notes.sharing.couldNotShare',
            sharingErrorKey,
          );
          // The toast waits for success, as `attempt` has already told of a failure.
          if (shared) toast({ title: t('notes.sharing.sharedToast') });
        },
      });
    },
  };
}
