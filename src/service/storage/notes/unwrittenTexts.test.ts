import { renameSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { DatabaseManager } from '../databaseManager.ts';
import { storageTestBed } from '../testing/storageTestBed.ts';
import { UnwrittenTexts } from './unwrittenTexts.ts';

const bed = storageTestBed();

/** As at a start with the database that lies there. */
function start(): UnwrittenTexts {
  bed.database = new DatabaseManager(bed);
  const { notes, noteFileOwners: owners } = bed.database;
  const unwritten = new UnwrittenTexts({ ...bed, owners });
  unwritten.restore({
    updateNote: (id, texts) => notes.updateNote(id, texts, { origin: 'typing' }),
    writeNewNote: () => undefined,
  });
  return unwritten;
}
const textOf = (id: number) => bed.database.notes.getNote(id)?.content;

test('what a damaged database did not take waits for its backup, and gets into no note of an empty one', async () => {
  const path = join(bed.userData, 'transcriptions.db');
  const { id } = bed.database.notes.saveNote('Diary', 'Monday').note;
  bed.database.close();
  const refuse = () => {
    throw new Error('database disk image is malformed');
  };
  expect(() => start().guard(id, { content: 'Monday, and Tuesday' }, refuse)).toThrow('malformed');
  bed.database.close();
  renameSync(path, `${path}.away`);

  expect(start().countOthers()).toBe(1);
  expect(bed.database.notes.saveNote('Other', 'mine').note.id).toBe(id);
  bed.database.close();
  expect(start().countOthers()).toBe(1);
  expect(textOf(id)).toBe('mine');
  bed.database.close();

  renameSync(`${path}.away`, path);
  expect(start().countOthers()).toBe(0);
  expect(textOf(id)).toBe('Monday, and Tuesday');
});
