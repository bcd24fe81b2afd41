import { randomUUID } from 'node:crypto';
import type { NoteItem } from '../../../shared/bridge/noteRecords.ts';
import type { Store } from '../store.ts';
import { isUnseenByTeam } from './unseenByTeam.ts';

/** Of replaced texts. */
const KEPT_COLUMNS = `
  title, auto_title, content, enhanced_content, enhancement_prompt, enhanced_at_content_hash, transcript,
  transcript_meta, note_type, participants, folder_id, space_id, created_at`;

/**
 * What a teammate has written and lost to another change lies in the team's folder, for him to find it there. Whoever takes
 * it out leaves it there as well: he may not have got it yet. Part of the caller's operation.
 */
export function leaveToTeam(store: Store, note: NoteItem): void {
  if (isUnseenByTeam(store, note)) return;
  store
    .sql(`
      INSERT INTO notes (client_note_id, ${KEPT_COLUMNS}, deleted_at)
      SELECT ?, ${KEPT_COLUMNS}, COALESCE(deleted_at, CURRENT_TIMESTAMP) FROM notes
      WHERE id = ? AND iif(json_valid(transcript_meta), transcript_meta ->> '$.earlierOf', NULL) IS NOT NULL
        AND folder_id IN (SELECT id FROM folders WHERE shared_space_id IS NOT NULL)`)
    .run(randomUUID(), note.id);
}
