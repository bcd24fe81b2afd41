import { only } from '../../../shared/bridge/member.ts';
import { noteMembers } from '../../../shared/bridge/notes.ts';
import { sanitizeNoteIds } from '../../../shared/storage/noteTrash.ts';
import type { Hub } from '../../core/hub/hub.ts';
import type { DeletedNotes } from './deletedNotes.ts';
import type { RecentlyDeleted } from './recentlyDeleted.ts';

const members = only(
  noteMembers,
  'deleteNote',
  'restoreNote',
  'restoreNotes',
  'getDeletedNotes',
  'purgeDeletedNotes',
  'emptyDeletedNotes',
);

export function registerTrashChannels(hub: Hub, trash: RecentlyDeleted, deletedNotes: DeletedNotes): void {
  hub.handle(members, {
    deleteNote: (_window, id) => trash.deleteNoteInternal(id),
    restoreNote: (_window, id) => trash.restoreNoteInternal(id),
    restoreNotes: (_window, ids) => trash.restoreNotes(sanitizeNoteIds(ids)),
    getDeletedNotes: () => deletedNotes.getDeletedNotes(),
    purgeDeletedNotes: (_window, ids) => {
      const noteIds = sanitizeNoteIds(ids);
      return noteIds.length > 0 ? trash.purgeDeletedNotesInternal(noteIds) : { success: false, purged: [] };
    },
    emptyDeletedNotes: () => trash.purgeDeletedNotesInternal(null),
  });
}
