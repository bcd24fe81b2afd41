import type { Database } from 'better-sqlite3';
import {
  BUILTIN_ACTIONS,
  type BuiltinAction,
  GENERATE_NOTES_KEY,
} from '../../../shared/storage/builtinActions.ts';
import { NEW_CLIENT_ID } from './tables.ts';

const FOLDERS_AND_SPACE = `
  INSERT INTO folders (name, is_default, sort_order)
    SELECT column1, 1, column2 FROM (VALUES ('Personal', 0), ('Meetings', 1), ('Videos', 2))
    WHERE NOT EXISTS (SELECT 1 FROM folders);
  INSERT INTO spaces (client_space_id, kind, name, sort_order)
    SELECT ${NEW_CLIENT_ID}, 'private', 'Personal', 0
    WHERE NOT EXISTS (SELECT 1 FROM spaces WHERE kind = 'private')`;

export function addFoldersAndSpace(db: Database): void {
  db.exec(FOLDERS_AND_SPACE);
}

/** Adds a missing built-in action, and renews one whose prompt the user never touched. */
export function keepBuiltinActions(db: Database, actions: readonly BuiltinAction[] = BUILTIN_ACTIONS): void {
  const keys = JSON.stringify(actions.map(({ translationKey }) => translationKey));
  db.prepare(`
    UPDATE actions SET translation_key = ? WHERE is_builtin = 1
      AND (translation_key IS NULL OR translation_key NOT IN (SELECT value FROM json_each(?)))`).run(
    GENERATE_NOTES_KEY,
    keys,
  );
  const find = db.prepare<[string], { id: number; prompt: string }>(
    'SELECT id, prompt FROM actions WHERE is_builtin = 1 AND translation_key = ? ORDER BY id',
  );
  const add = db.prepare(`
    INSERT INTO actions (name, description, prompt, icon, is_builtin, sort_order, translation_key)
    VALUES (@name, @description, @prompt, @icon, 1, @sortOrder, @translationKey)`);
  const renew = db.prepare('UPDATE actions SET name = ?, description = ?, prompt = ? WHERE id = ?');
  for (const { previousPrompts, ...action } of actions) {
    const row = find.get(action.translationKey);
    if (!row) add.run(action);
    else if (previousPrompts.includes(row.prompt)) {
      renew.run(action.name, action.description, action.prompt, row.id);
    }
  }
}

const CLIENT_IDS = {
  notes: 'client_note_id',
  folders: 'client_folder_id',
  agent_conversations: 'client_conversation_id',
  transcriptions: 'client_transcription_id',
  custom_dictionary: 'client_dict_id',
  snippets: 'client_snippet_id',
};

/** Rows of early versions, and rows that something else wrote, may lack what every row has. */
export function fillGaps(db: Database): void {
  for (const [table, column] of Object.entries(CLIENT_IDS)) {
    db.exec(`UPDATE ${table} SET ${column} = ${NEW_CLIENT_ID} WHERE ${column} IS NULL`);
  }
  for (const table of ['folders', 'notes']) {
    db.exec(`
      UPDATE ${table} SET space_id = (SELECT MIN(id) FROM spaces WHERE kind = 'private') WHERE space_id IS NULL`);
  }
}
