import { expect, test } from 'vitest';
import { DatabaseManager } from '../databaseManager.ts';
import { storageTestBed } from '../testing/storageTestBed.ts';

const bed = storageTestBed();

/** As the first versions made it. */
const EAGER = `
  DROP TABLE notes_fts;
  DROP TRIGGER notes_fts_insert;
  DROP TRIGGER notes_fts_update;
  CREATE VIRTUAL TABLE notes_fts USING fts5(title, content, enhanced_content, content='notes', content_rowid='id');
  CREATE TRIGGER notes_fts_update AFTER UPDATE ON notes BEGIN
    INSERT INTO notes_fts (notes_fts, rowid, title, content, enhanced_content)
      VALUES ('delete', OLD.id, OLD.title, OLD.content, OLD.enhanced_content);
    INSERT INTO notes_fts (rowid, title, content, enhanced_content)
      VALUES (NEW.id, NEW.title, NEW.content, NEW.enhanced_content);
  END`;

const found = async (word: string) => (await bed.database.noteSearch.searchNotes(word)).map(({ id }) => id);

test('a file with an earlier index is read anew, newest first, and its notes are found', async () => {
  const ids = ['one', 'two'].map((word) => bed.database.notes.saveNote('', `tent ${word}`).note.id);
  bed.database.db?.exec(EAGER);
  bed.database.db?.close();
  bed.database = new DatabaseManager(bed);
  expect((await found('tent')).sort()).toEqual(ids);
  await bed.database.words.index.catchUpInTurns();
  expect(bed.database.sql('SELECT * FROM unindexed_texts').all()).toEqual([]);
});

test('a file whose index tells more letters apart than a search is read anew', async () => {
  const { id } = bed.database.notes.saveNote('', 'tent').note;
  await bed.database.words.index.catchUpInTurns();
  bed.database.db?.exec('ALTER TABLE word_index_form DROP COLUMN dotless_i');
  bed.database.close();
  bed.database = new DatabaseManager(bed);
  expect(bed.database.sql('SELECT id FROM unindexed_texts').all()).toEqual([{ id }]);
});

test('an earlier version, which tells ı from i, finds its words in the index, and what it has read is found', async () => {
  const { id } = bed.database.notes.saveNote('', 'ışık').note;
  await bed.database.words.index.catchUpInTurns();
  const words = bed.database.sql<string>('SELECT term FROM notes_words').pluck();
  expect(words.all()).toEqual(['isik', 'ısık']);
  bed.database.db?.exec(`
    DELETE FROM notes_fts;
    INSERT INTO notes_fts (rowid, content) VALUES (${id}, 'ısık')`);
  expect(await found('ışık')).toEqual([id]);
});

test('a note is found by its present words, whatever writes them', async () => {
  const db = bed.database;
  const { id } = db.notes.saveNote('first', 'second').note;
  expect([await found('first'), await found('second')]).toEqual([[id], [id]]);
  db.db?.exec(
    `UPDATE notes SET enhanced_content = 'fourth', title = 'fifth', transcript = '[{"text":"sixth"}]'`,
  );
  expect(await Promise.all(['first', 'second', 'fourth', 'fifth', 'sixth'].map(found))).toEqual([
    [],
    [id],
    [id],
    [id],
    [id],
  ]);
  db.db?.exec('DELETE FROM notes');
  expect(await found('second')).toEqual([]);
  db.db?.exec("INSERT INTO notes_fts (notes_fts) VALUES ('integrity-check')");
});
