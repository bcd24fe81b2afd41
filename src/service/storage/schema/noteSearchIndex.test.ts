import { expect, test } from 'vitest';
import { DatabaseManager } from '../databaseManager.ts';
import { storageTestBed } from '../testing/storageTestBed.ts';

const bed = storageTestBed();

/** As the first versions made it. */
const EAGER = `
  DROP TRIGGER notes_fts_update;
  CREATE TRIGGER notes_fts_update AFTER UPDATE ON notes BEGIN
    INSERT INTO notes_fts (notes_fts, rowid, title, content, enhanced_content)
      VALUES ('delete', OLD.id, OLD.title, OLD.content, OLD.enhanced_content);
    INSERT INTO notes_fts (rowid, title, content, enhanced_content)
      VALUES (NEW.id, NEW.title, NEW.content, NEW.enhanced_content);
  END`;

test('the index holds the present words of every note, and only new words are indexed', () => {
  bed.database.db?.exec(EAGER);
  bed.database.db?.close();
  bed.database = new DatabaseManager(bed);
  const { notes, db } = bed.database;
  const { id } = notes.saveNote('first', 'second').note;
  const written = () => db?.prepare('SELECT total_changes()').pluck().get() as number;
  const found = (word: string) =>
    db?.prepare('SELECT rowid FROM notes_fts WHERE notes_fts MATCH ?').pluck().all(word);

  const before = written();
  notes.updateNote(id, { transcript: 'third' });
  // The note, and its mark for sync.
  expect(written() - before).toBe(2);
  notes.updateNote(id, { enhanced_content: 'fourth', title: 'fifth' });
  expect(['first', 'second', 'third', 'fourth', 'fifth'].map(found)).toEqual([[], [id], [], [id], [id]]);
  // Fails when the index and the notes disagree.
  db?.exec("INSERT INTO notes_fts (notes_fts, rank) VALUES ('integrity-check', 1)");
});
