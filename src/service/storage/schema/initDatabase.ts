import type { Database } from 'better-sqlite3';
import type { Logger } from '../../../shared/logger.ts';
import { actionTables, conversationTables } from './assistantTables.ts';
import { counterTables, dictionaryTables, historyTables } from './dictationTables.ts';
import { fileTables } from './fileTables.ts';
import { insightsTables } from './insightsTables.ts';
import { labelTables } from './labelTables.ts';
import { calendarTables, speakerTables } from './meetingTables.ts';
import { indexTexts } from './noteSearchIndex.ts';
import { folderTables, noteTables } from './noteTables.ts';
import { rebuildFolders } from './rebuildFolders.ts';
import { searchTables } from './searchTables.ts';
import { calendarGroupTables, speakerProvenanceTables } from './speakerNameTables.ts';
import { addFoldersAndSpace, fillGaps, keepBuiltinActions } from './standingRows.ts';
import { syncTables } from './syncTables.ts';
import { completeTables, type TableGroup } from './tables.ts';
import { runVersionedSteps } from './versionedSteps.ts';
import { voiceGroupTables } from './voiceGroupTables.ts';

const GROUPS: readonly TableGroup[] = [
  historyTables,
  dictionaryTables,
  counterTables,
  noteTables,
  folderTables,
  actionTables,
  conversationTables,
  calendarTables,
  speakerTables,
  labelTables,
  insightsTables,
  speakerProvenanceTables,
  calendarGroupTables,
  syncTables,
  fileTables,
  searchTables,
  voiceGroupTables,
];

/** Those of earlier versions. With one more column in their tables no note could be written. They are made anew with all that is missing. */
function dropNamelessTriggers(db: Database): void {
  const triggers = db.prepare<[], { name: string; sql: string }>(
    "SELECT name, sql FROM sqlite_schema WHERE type = 'trigger'",
  );
  for (const { name, sql } of triggers.all())
    if (/ INTO \w+ VALUES/.test(sql)) db.exec(`DROP TRIGGER "${name}"`);
}

/** A calendar sends an event that did not change only to a full sync. */
const SYNC_CALENDARS_ANEW = `
  UPDATE google_calendars SET sync_token = NULL, sync_token_expires_at = NULL;
  UPDATE microsoft_calendars SET sync_token = NULL, sync_token_expires_at = NULL`;

/** What a table, or a column of one that has rows, needs when it joins. */
const FIRST_VALUES: Readonly<Record<string, string>> = {
  'notes.folder_id': `
    UPDATE notes SET folder_id =
      (SELECT id FROM folders WHERE name = 'Personal' AND is_default = 1 ORDER BY id LIMIT 1)`,
  'custom_dictionary.updated_at': 'UPDATE custom_dictionary SET updated_at = created_at',
  'calendar_events.availability_status': SYNC_CALENDARS_ANEW,
  'calendar_events.self_response_status': SYNC_CALENDARS_ANEW,
  calendar_event_copies: SYNC_CALENDARS_ANEW,
};

/** The first version did not keep accounts apart, so a file may hold one twice; it works without the index, too. */
function keepGoogleAccountsApart(db: Database, logger: Logger): void {
  const unique = db.prepare(`
    SELECT 1 FROM pragma_index_list('google_calendar_tokens') i WHERE i."unique"
      AND (SELECT group_concat(name) FROM pragma_index_info(i.name)) = 'google_email'`);
  try {
    if (unique.get()) return;
    db.exec('CREATE UNIQUE INDEX idx_google_calendar_tokens_email ON google_calendar_tokens (google_email)');
  } catch (error) {
    logger.error('Migration: google_email unique index', error);
  }
}

/**
 * Brings a file of any earlier version, or an empty one, to the current form. It runs at every start and finds
 * nothing to do at most of them. All of it lands, or nothing does.
 */
export function initDatabase(db: Database, logger: Logger): void {
  rebuildFolders(db);
  db.transaction(() => {
    dropNamelessTriggers(db);
    const joined = completeTables(db, GROUPS);
    indexTexts(db);
    addFoldersAndSpace(db);
    for (const [column, sql] of Object.entries(FIRST_VALUES)) if (joined.has(column)) db.exec(sql);
    runVersionedSteps(db);
    fillGaps(db);
    keepBuiltinActions(db);
    for (const group of GROUPS) {
      if (group.indexes) db.exec(group.indexes);
      group.migrate?.(db, joined);
    }
    keepGoogleAccountsApart(db, logger);
  }).immediate();
}
