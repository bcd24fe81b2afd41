import type { NoteItem } from '../../../shared/bridge/noteRecords.ts';
import type { Store } from '../store.ts';

/**
 * Whether a note lies in a team's folder, and has not been sent there yet. A copy of replaced texts has its place where those
 * stood, unless it has come from elsewhere, too.
 */
export function isUnseenByTeam(store: Store, note: Pick<NoteItem, 'client_note_id' | 'folder_id'>): boolean {
  const unseen = store.sql(`
    SELECT 1 FROM notes n JOIN folders f ON f.id = ? AND f.shared_space_id IS NOT NULL
    WHERE n.client_note_id = ? AND NOT EXISTS
      (SELECT 1 FROM sync_versions
        WHERE kind = 'note' AND local_id = n.client_note_id AND space = f.shared_space_id AND has_left = 0)
      AND (iif(json_valid(n.transcript_meta), n.transcript_meta ->> '$.earlierOf', NULL) IS NULL OR EXISTS
        (SELECT 1 FROM sync_records WHERE kind = 'note' AND local_id = n.client_note_id AND space = ''))`);
  return unseen.get(note.folder_id, note.client_note_id) !== undefined;
}
