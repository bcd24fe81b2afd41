import type { NoteItem } from '../../../shared/bridge/noteRecords.ts';
import type { Store } from '../store.ts';

/** Whether a note was moved into a team's folder, and has not been sent there yet. */
export function isUnseenByTeam(store: Store, note: Pick<NoteItem, 'client_note_id' | 'folder_id'>): boolean {
  const unseen = store.sql(`
    SELECT 1 FROM folders JOIN sync_records own ON own.kind = 'note' AND own.local_id = ? AND own.space = ''
    WHERE folders.id = ? AND shared_space_id IS NOT NULL AND NOT EXISTS
      (SELECT 1 FROM sync_records WHERE kind = 'note' AND local_id = own.local_id AND space = shared_space_id
        AND parts IS NOT NULL)`);
  return unseen.get(note.client_note_id, note.folder_id) !== undefined;
}
