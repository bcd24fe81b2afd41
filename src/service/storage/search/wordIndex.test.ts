/*
 * Checks on the bytes of the database file that words of texts deleted for good don't stay behind
 * in the search indexes. Both tests index a rare word, delete what held it and then search the raw
 * file: one within a session, the other across a close and a new start.
 */
import { readFileSync } from 'node:fs';
import { expect, it } from 'vitest';
import { DatabaseManager } from '../databaseManager.ts';
import { databasePath } from '../openDatabase.ts';
import { storageTestBed } from '../testing/storageTestBed.ts';

const bed = storageTestBed();

it('leaves no word of what is deleted for good in the file', async () => {
  const { database } = bed;
  const note = (text: string) => database.notes.saveNote('Diary', text).note.id;
  const secret = note('The zebrawood box is under the stairs');
  note('The stairs want paint');
  const dictation = database.history.saveTranscription('Ask about the zebrawood').id;
  await database.words.index.catchUpInTurns();
  database.deletedNotes.deleteNotes([secret]);
  database.deletedNotes.purgeDeletedNotes([secret]);
  database.history.deleteTranscription(dictation);
  await database.words.index.catchUpInTurns();
  expect(await database.noteSearch.searchNotes('stair')).toHaveLength(1);
  // The newest pages may still stand in the write-ahead log alone. Without this the main file
  // would be read as it was before the clean-up.
  database.db?.pragma('wal_checkpoint(TRUNCATE)');
  expect(readFileSync(databasePath(bed.userData), 'latin1')).not.toMatch(/zebra/);
});

it('forgets at the next start what a quit left in the index', async () => {
  const { id } = bed.database.history.saveTranscription('Ask about the zebrawood');
  await bed.database.words.index.catchUpInTurns();
  bed.database.history.deleteTranscription(id);
  expect(bed.database.dictationSearch.searchTranscriptions('zebrawood')).toEqual([]);
  bed.database.close();
  const holdsDeleted = () => /zebra/.test(readFileSync(databasePath(bed.userData), 'latin1'));
  // Shows that closing came before the clean-up, so the last check has something to prove.
  expect(holdsDeleted()).toBe(true);

  bed.database = new DatabaseManager(bed);
  await bed.database.words.index.catchUpInTurns();
  bed.database.close();
  expect(holdsDeleted()).toBe(false);
});
