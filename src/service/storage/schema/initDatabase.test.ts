import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import BetterSqlite, { type Database } from 'better-sqlite3';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import { silentLogger } from '../../../shared/logger.ts';
import type { BuiltinAction } from '../../../shared/storage/builtinActions.ts';
import { databasePath, openDatabase } from '../openDatabase.ts';
import { keepBuiltinActions } from './standingRows.ts';

let userData: string;
let opened: Database[];

beforeEach(() => {
  userData = mkdtempSync(join(tmpdir(), 'orvane-schema-test-'));
  opened = [];
});
afterEach(() => {
  for (const db of opened) db.close();
  rmSync(userData, { recursive: true });
});

/** Starts as the application does. */
function start(): Database {
  const db = openDatabase({ userData, logger: silentLogger });
  opened.push(db);
  return db;
}

/** Opens the file as another version, or another program, would. */
function withFile<Result>(use: (db: Database) => Result): Result {
  const db = new BetterSqlite(databasePath(userData));
  try {
    return use(db);
  } finally {
    db.close();
  }
}
const write = (sql: string) => withFile((db) => db.exec(sql));

const rows = (db: Database, sql: string): unknown[] => db.prepare(sql).raw().all();

const UUID = /^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/;

/** The whole content, so that two states can be compared. */
function content(db: Database): Record<string, unknown[]> {
  const tables = db.prepare<[], string>("SELECT name FROM sqlite_schema WHERE type = 'table'").pluck().all();
  return Object.fromEntries(tables.map((name) => [name, rows(db, `SELECT * FROM "${name}"`)]));
}

/** The search reads them first. */
const unindexedNotes = (db: Database) =>
  rows(db, "SELECT id FROM unindexed_texts WHERE of_table = 'notes'").flat();

/** From before folders, and before most columns. */
const FIRST_VERSION = `
  CREATE TABLE transcriptions (id INTEGER PRIMARY KEY AUTOINCREMENT, text TEXT NOT NULL,
    timestamp DATETIME DEFAULT CURRENT_TIMESTAMP, created_at DATETIME DEFAULT CURRENT_TIMESTAMP);
  INSERT INTO transcriptions (text) VALUES ('first words'), ('more words');
  CREATE TABLE custom_dictionary (id INTEGER PRIMARY KEY AUTOINCREMENT, word TEXT NOT NULL UNIQUE,
    created_at DATETIME DEFAULT CURRENT_TIMESTAMP);
  INSERT INTO custom_dictionary (word, created_at) VALUES ('Kubernetes', '2024-01-02 03:04:05');
  CREATE TABLE notes (id INTEGER PRIMARY KEY AUTOINCREMENT, title TEXT NOT NULL DEFAULT 'Untitled Note',
    content TEXT NOT NULL DEFAULT '', note_type TEXT NOT NULL DEFAULT 'personal', source_file TEXT,
    audio_duration_seconds REAL, created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
    updated_at DATETIME DEFAULT CURRENT_TIMESTAMP);
  INSERT INTO notes (title, content) VALUES ('Groceries', 'milk and rhubarb');
  CREATE TABLE google_calendar_tokens (id INTEGER PRIMARY KEY AUTOINCREMENT, google_email TEXT NOT NULL,
    access_token TEXT NOT NULL, refresh_token TEXT NOT NULL, expires_at INTEGER NOT NULL, scope TEXT NOT NULL,
    created_at DATETIME, updated_at DATETIME);`;

/** Folder names are unique over the whole table, folders know no time of change, and calendars no availability. */
const VERSION_1 = `
  PRAGMA user_version = 1;
  CREATE TABLE folders (id INTEGER PRIMARY KEY AUTOINCREMENT, name TEXT NOT NULL UNIQUE,
    is_default INTEGER NOT NULL DEFAULT 0, sort_order INTEGER NOT NULL DEFAULT 0,
    created_at DATETIME DEFAULT CURRENT_TIMESTAMP);
  INSERT INTO folders (id, name, is_default, sort_order, created_at) VALUES
    (1, 'Personal', 1, 0, '2024-01-01 00:00:00'), (4, 'Work', 0, 3, '2024-02-02 00:00:00'), (9, 'Gone', 0, 4, NULL);
  DELETE FROM folders WHERE id = 9;
  CREATE TABLE notes (id INTEGER PRIMARY KEY AUTOINCREMENT, title TEXT NOT NULL, content TEXT NOT NULL,
    note_type TEXT NOT NULL DEFAULT 'personal', source_file TEXT, audio_duration_seconds REAL, created_at DATETIME,
    updated_at DATETIME, folder_id INTEGER REFERENCES folders(id));
  INSERT INTO notes (title, content, folder_id) VALUES ('Plan', 'text', 4), ('Loose', 'text', NULL);
  CREATE TABLE google_calendars (id TEXT PRIMARY KEY, summary TEXT NOT NULL, is_selected INTEGER, sync_token TEXT);
  INSERT INTO google_calendars VALUES ('g', 'Google', 1, 'token');
  CREATE TABLE microsoft_calendars (id TEXT PRIMARY KEY, summary TEXT NOT NULL, is_selected INTEGER, sync_token TEXT,
    sync_token_expires_at INTEGER);
  INSERT INTO microsoft_calendars VALUES ('m', 'Microsoft', 1, 'token', 5);
  CREATE TABLE calendar_events (id TEXT PRIMARY KEY, calendar_id TEXT NOT NULL, start_time TEXT, end_time TEXT);`;

/** Team spaces, and a search index that lacks a note. */
const VERSION_2 = `
  PRAGMA user_version = 2;
  CREATE TABLE spaces (id INTEGER PRIMARY KEY AUTOINCREMENT, client_space_id TEXT, cloud_team_id TEXT,
    kind TEXT NOT NULL, name TEXT NOT NULL, emoji TEXT, sort_order INTEGER NOT NULL DEFAULT 0, deleted_at TEXT);
  INSERT INTO spaces (id, kind, name) VALUES (1, 'team', 'Team'), (2, 'private', 'Personal'), (3, 'team', 'Other');
  CREATE TABLE space_accounts (space_id INTEGER, account_id TEXT);
  INSERT INTO space_accounts VALUES (1, 'somebody');
  CREATE TABLE pending_vector_purges (id INTEGER);
  CREATE TABLE folders (id INTEGER PRIMARY KEY AUTOINCREMENT, name TEXT NOT NULL, is_default INTEGER NOT NULL,
    sort_order INTEGER NOT NULL DEFAULT 0, created_at DATETIME, updated_at DATETIME, deleted_at TEXT,
    space_id INTEGER, account_id TEXT);
  CREATE UNIQUE INDEX idx_folders_space_account_name ON folders (space_id, account_id, name);
  INSERT INTO folders (id, name, is_default, space_id, deleted_at) VALUES
    (1, 'Personal', 1, 2, NULL), (5, 'Projects', 0, 2, NULL), (6, 'Projects', 0, NULL, '2024-01-01 00:00:00'),
    (7, 'Projects (2)', 0, 1, NULL), (9, 'Projects', 0, 3, NULL), (10, 'Personal', 1, 1, NULL);
  CREATE TABLE notes (id INTEGER PRIMARY KEY AUTOINCREMENT, title TEXT NOT NULL, content TEXT NOT NULL,
    note_type TEXT NOT NULL DEFAULT 'personal', created_at DATETIME, enhanced_content TEXT, folder_id INTEGER REFERENCES folders(id), space_id INTEGER, updated_at DATETIME);
  INSERT INTO notes (title, content, folder_id, space_id) VALUES ('Shared', 'asparagus', 9, 3);
  CREATE VIRTUAL TABLE notes_fts USING fts5(title, content, enhanced_content, content='notes', content_rowid='id');
  CREATE TRIGGER notes_fts_update AFTER UPDATE ON notes BEGIN
    INSERT INTO notes_fts (notes_fts, rowid, title, content, enhanced_content)
      VALUES ('delete', OLD.id, OLD.title, OLD.content, OLD.enhanced_content);
    INSERT INTO notes_fts (rowid, title, content, enhanced_content)
      VALUES (NEW.id, NEW.title, NEW.content, NEW.enhanced_content);
  END;
  CREATE TABLE agent_conversations (id INTEGER PRIMARY KEY AUTOINCREMENT, title TEXT NOT NULL, created_at DATETIME,
    updated_at DATETIME, space_id INTEGER);
  INSERT INTO agent_conversations (title, space_id) VALUES ('Of a team', 1), ('Of nobody', NULL);`;

describe('a new database', () => {
  it('has its folders, its space and its actions', () => {
    const db = start();
    expect(rows(db, 'SELECT name, is_default, sort_order, space_id FROM folders')).toEqual([
      ['Personal', 1, 0, 1],
      ['Meetings', 1, 1, 1],
      ['Videos', 1, 2, 1],
    ]);
    expect(rows(db, 'SELECT id, kind, name FROM spaces')).toEqual([[1, 'private', 'Personal']]);
    expect(rows(db, 'SELECT name, icon, sort_order, is_builtin FROM actions')).toEqual([
      ['Generate Notes', 'sparkles', 0, 1],
      ['Detailed Notes', 'sparkles', 1, 1],
      ['Follow-up email', 'mail', 2, 1],
    ]);
    expect(db.pragma('user_version', { simple: true })).toBe(3);
    expect(db.pragma('journal_mode', { simple: true })).toBe('wal');
  });

  it('keeps live names apart, and only those', () => {
    const db = start();
    const add = (table: string, columns: string, values: string) => () =>
      db.exec(`INSERT INTO ${table} (${columns}) VALUES (${values})`);
    expect(add('folders', 'name, space_id', "'Personal', 1")).toThrow(/UNIQUE/);
    expect(add('folders', 'name, space_id', "'Personal', 2")).not.toThrow();
    expect(add('folders', 'name, space_id, deleted_at', "'Personal', 1, 'then'")).not.toThrow();
    expect(add('snippets', 'trigger, replacement', "'sig', 'a'")).not.toThrow();
    expect(add('snippets', 'trigger, replacement', "'SIG', 'b'")).toThrow(/UNIQUE/);
    expect(add('snippets', 'trigger, replacement, deleted_at', "'Sig', 'b', 'then'")).not.toThrow();
  });

  it('gives a dictionary word an id of its own when its writer gave none', () => {
    const db = start();
    db.exec("INSERT INTO custom_dictionary (word, client_dict_id) VALUES ('one', NULL), ('two', 'mine')");
    const ids = db.prepare('SELECT client_dict_id FROM custom_dictionary').pluck().all();
    expect(ids).toEqual([expect.stringMatching(UUID), 'mine']);
  });
});

describe('a database of an earlier version', () => {
  it('from the first one keeps its texts and gets folders, ids and a search index', () => {
    write(FIRST_VERSION);
    const db = start();
    expect(rows(db, 'SELECT id, text, status, has_audio FROM transcriptions')).toEqual([
      [1, 'first words', 'completed', 0],
      [2, 'more words', 'completed', 0],
    ]);
    const ids = db.prepare('SELECT client_transcription_id FROM transcriptions').pluck().all();
    expect(new Set(ids).size).toBe(2);
    for (const id of ids) expect(id).toMatch(UUID);
    expect(rows(db, 'SELECT word, source, updated_at FROM custom_dictionary')).toEqual([
      ['Kubernetes', 'manual', '2024-01-02 03:04:05'],
    ]);
    expect(rows(db, 'SELECT n.title, f.name FROM notes n JOIN folders f ON f.id = n.folder_id')).toEqual([
      ['Groceries', 'Personal'],
    ]);
    expect(unindexedNotes(db)).toEqual([1]);
    const token = "INSERT INTO google_calendar_tokens VALUES (NULL, 'a@b.c', 'x', 'y', 0, 'z', NULL, NULL)";
    db.exec(token);
    expect(() => db.exec(token)).toThrow(/UNIQUE/);
  });

  it('1 keeps its folders under their ids, leaves loose notes alone and has calendars sync anew', () => {
    write(VERSION_1);
    const db = start();
    expect(rows(db, 'SELECT id, name, is_default, sort_order, updated_at, space_id FROM folders')).toEqual([
      [1, 'Personal', 1, 0, '2024-01-01 00:00:00', 1],
      [4, 'Work', 0, 3, '2024-02-02 00:00:00', 1],
    ]);
    expect(rows(db, 'SELECT title, folder_id FROM notes')).toEqual([
      ['Plan', 4],
      ['Loose', null],
    ]);
    expect(rows(db, 'SELECT sync_token FROM google_calendars')).toEqual([[null]]);
    expect(rows(db, 'SELECT sync_token, sync_token_expires_at FROM microsoft_calendars')).toEqual([
      [null, null],
    ]);
    db.exec("INSERT INTO folders (name, space_id) VALUES ('New', 1), ('Work', 2)");
    expect(rows(db, 'SELECT id, name FROM folders WHERE id > 4')).toEqual([
      [10, 'New'],
      [11, 'Work'],
    ]);
    expect(() => db.exec('DELETE FROM folders WHERE id = 4')).toThrow(/FOREIGN KEY/);
  });

  it('2 moves everything into the private space, under names of its own', () => {
    write(VERSION_2);
    const db = start();
    expect(rows(db, 'SELECT id, name FROM spaces')).toEqual([[2, 'Personal']]);
    expect(rows(db, 'SELECT id, name, is_default, space_id FROM folders')).toEqual([
      [1, 'Personal', 1, 2],
      [5, 'Projects', 0, 2],
      [6, 'Projects', 0, 2],
      [7, 'Projects (2)', 0, 2],
      [9, 'Projects (3)', 0, 2],
      [10, 'Personal (2)', 0, 2],
    ]);
    expect(rows(db, 'SELECT folder_id, space_id FROM notes')).toEqual([[9, 2]]);
    expect(rows(db, 'SELECT title, space_id FROM agent_conversations')).toEqual([
      ['Of a team', 2],
      ['Of nobody', null],
    ]);
    expect(rows(db, 'SELECT * FROM space_accounts')).toEqual([]);
    expect(unindexedNotes(db)).toContain(1);
  });

  it.each([
    ['the first', FIRST_VERSION],
    ['1', VERSION_1],
    ['2', VERSION_2],
  ])('%s stays as it is at the second start', (_version, sql) => {
    write(sql);
    const first = start();
    const before = content(first);
    first.close();
    expect(content(start())).toEqual(before);
  });

  it.each([
    ['gets a built-in "Videos" folder', "('Mine', 0, 7)", [[1, 8]]],
    ['keeps the "Videos" folder of the user as it is', "('Videos', 0, 1)", [[0, 1]]],
  ])('%s, once', (_name, folder, expected) => {
    write(`
      CREATE TABLE folders (id INTEGER PRIMARY KEY AUTOINCREMENT, name TEXT NOT NULL UNIQUE, is_default INTEGER,
        sort_order INTEGER, created_at DATETIME, updated_at DATETIME);
      INSERT INTO folders (name, is_default, sort_order) VALUES ('Personal', 1, 0), ${folder};`);
    const videos = "SELECT is_default, sort_order FROM folders WHERE name = 'Videos'";
    const db = start();
    expect(rows(db, videos)).toEqual(expected);
    db.exec("DELETE FROM folders WHERE name = 'Videos'");
    db.close();
    expect(rows(start(), videos)).toEqual([]);
  });
});

it('renews built-in actions whose prompt was never touched', () => {
  const db = start();
  const action = (key: string, prompt: string, previousPrompts: string[]): BuiltinAction => ({
    translationKey: `notes.actions.builtin.${key}`,
    name: key,
    description: 'new',
    prompt,
    previousPrompts,
    icon: 'mail',
    sortOrder: 9,
  });
  db.exec(`
    DELETE FROM actions;
    INSERT INTO actions (name, prompt, is_builtin, translation_key) VALUES
      ('Old', 'old prompt', 1, 'of.an.old.release'), ('Edited', 'old prompt!', 1, 'notes.actions.builtin.detailedNotes'),
      ('Own', 'old prompt', 0, NULL);`);
  keepBuiltinActions(db, [
    action('generateNotes', 'new prompt', ['older prompt', 'old prompt']),
    action('detailedNotes', 'new prompt', ['old prompt']),
    action('followUpEmail', 'mail prompt', []),
  ]);
  expect(rows(db, 'SELECT name, description, prompt, icon, sort_order, is_builtin FROM actions')).toEqual([
    ['generateNotes', 'new', 'new prompt', 'sparkles', 0, 1],
    ['Edited', '', 'old prompt!', 'sparkles', 0, 1],
    ['Own', '', 'old prompt', 'sparkles', 0, 0],
    ['followUpEmail', 'new', 'mail prompt', 'mail', 9, 1],
  ]);
});

describe('a database that cannot be opened says why and stays as it is', () => {
  function refuses(reason: RegExp): void {
    const before = readFileSync(databasePath(userData));
    expect(start).toThrow(reason);
    expect(readFileSync(databasePath(userData)).equals(before)).toBe(true);
  }

  it('when a newer program wrote it', () => {
    write('PRAGMA user_version = 4; CREATE TABLE transcriptions (id INTEGER)');
    refuses(/written by a newer version/);
  });

  it('when it is damaged', () => {
    writeFileSync(databasePath(userData), 'no database at all '.repeat(500));
    refuses(/damaged/);
  });

  it('when another program holds it', () => {
    write(VERSION_1);
    withFile((other) => {
      other.exec('BEGIN EXCLUSIVE');
      refuses(/Another program/);
    });
  });

  it('when a step fails half way, and the next start completes it', () => {
    write(
      `${VERSION_2} CREATE TRIGGER obstacle BEFORE DELETE ON spaces BEGIN SELECT RAISE(ABORT, 'no'); END;`,
    );
    const before = withFile(content);
    expect(start).toThrow('no');
    expect(withFile(content)).toEqual(before);
    write('DROP TRIGGER obstacle');
    expect(rows(start(), 'SELECT name FROM spaces')).toEqual([['Personal']]);
  });
});
