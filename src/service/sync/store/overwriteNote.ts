import { type Fields, textOrNull } from '../../../shared/looseJson.ts';
import type { Store } from '../../storage/store.ts';
import { columnsOf, type SyncedNote } from '../noteFields.ts';
import type { SyncEffects } from './syncEffects.ts';
import type { NoteRow } from './syncedRows.ts';

export const NOTE_COLUMNS = [...Object.keys(columnsOf({})), 'folder_id'];

const UPDATE = `
  UPDATE notes SET ${NOTE_COLUMNS.map((column) => `${column} = @${column}`)}, created_at = COALESCE(@createdAt, created_at)
  WHERE id = @id`;

/** Without its speakers. `own` is what the row has that the version doesn't say. */
export function overwriteNote(
  database: Store,
  note: NoteRow,
  version: Fields,
  own: Partial<SyncedNote & Pick<NoteRow, 'folder_id'>>,
  effects: SyncEffects,
): void {
  const { id, folder_id } = note;
  const createdAt = textOrNull(version.createdAt);
  database.sql(UPDATE).run({ ...columnsOf(version), folder_id, ...own, id, createdAt });
  effects.noteWritten(note);
}
