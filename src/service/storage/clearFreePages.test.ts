/*
 * Deletes a transcription so that its words stay in the file, then checks that clearFreePages
 * leaves an open database alone and rewrites a closed one.
 */
import { readFileSync } from 'node:fs';
import { expect, it } from 'vitest';
import { clearFreePages } from './clearFreePages.ts';
import { DatabaseManager } from './databaseManager.ts';
import { databasePath } from './openDatabase.ts';
import { storageTestBed } from './testing/storageTestBed.ts';

const bed = storageTestBed();

it('takes what an earlier version deleted out of the file, once no start has it open', () => {
  const { database } = bed;
  // latin1 turns each byte into one character, so the word can be found in a binary file.
  const holdsDeleted = () => readFileSync(databasePath(bed.userData), 'latin1').includes('zebrawood');
  const { id } = database.history.saveTranscription('Ask about the zebrawood');
  database.history.saveTranscription('Paint the stairs');
  database.db?.pragma('secure_delete = OFF');
  database.history.deleteTranscription(id);
  // Brings the write-ahead log into the main file, the only one that holdsDeleted reads.
  database.db?.pragma('wal_checkpoint(TRUNCATE)');
  clearFreePages(bed);
  expect(holdsDeleted()).toBe(true);
  database.close();
  clearFreePages(bed);
  expect(holdsDeleted()).toBe(false);

  bed.database = new DatabaseManager(bed);
  expect(bed.database.history.getTranscriptions().map(({ text }) => text)).toEqual(['Paint the stairs']);
  // The mark is gone too, so a further call would not write the file anew.
  expect(bed.database.sql("SELECT * FROM traces_of_deleted WHERE place = 'free pages'").all()).toEqual([]);
});
