import type { Fields } from '../../../shared/looseJson.ts';
import type { Store } from '../../storage/store.ts';
import { speakersIn } from '../noteFields.ts';
import type { SyncEffects } from './syncEffects.ts';

/** A voice profile is this device's own. It stays only as long as the name does. */
export function replaceSpeakers(
  database: Store,
  noteId: number,
  payload: Fields,
  effects: SyncEffects,
): void {
  const speakers = speakersIn(payload);
  const drop = database.sql(
    'DELETE FROM speaker_mappings WHERE note_id = ? AND speaker_id NOT IN (SELECT value FROM json_each(?))',
  );
  const put = database.sql(`
    INSERT INTO speaker_mappings (note_id, speaker_id, display_name, source, created_at)
    VALUES (@noteId, @id, @name, @source, CURRENT_TIMESTAMP)
    ON CONFLICT DO UPDATE SET display_name = @name, source = @source, created_at = CURRENT_TIMESTAMP,
      profile_id = iif(display_name = @name, profile_id, NULL), similarity = iif(display_name = @name, similarity, NULL)
    WHERE display_name <> @name OR source IS NOT @source`);
  const writes = [
    drop.run(noteId, JSON.stringify(speakers.map(({ id }) => id))),
    ...speakers.map((speaker) => put.run({ ...speaker, noteId })),
  ];
  if (writes.some(({ changes }) => changes > 0)) effects.speakersChanged = true;
}
