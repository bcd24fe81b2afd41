import { groupBy } from '../../shared/groupBy.ts';
import type { Store } from '../storage/store.ts';
import type { SpeakerMappingRow } from './voices.ts';

/** The user's names for the voices of these notes, by note. */
export function readSpeakerMappings(
  store: Store,
  noteIds: readonly number[],
): Map<number, SpeakerMappingRow[]> {
  const rows = store.sql<SpeakerMappingRow & { note_id: number }>(`
    SELECT mapping.note_id, mapping.speaker_id, mapping.display_name, mapping.profile_id, profile.email
    FROM speaker_mappings mapping LEFT JOIN speaker_profiles profile ON profile.id = mapping.profile_id
    WHERE mapping.note_id IN (SELECT value FROM json_each(?))`);
  return groupBy(rows.all(JSON.stringify(noteIds)), (row) => row.note_id);
}
