/*
 * Times the work of the note database: a search while many new texts still wait to be read, then
 * lists, searches and saving in a database that is already there. The first part makes the data
 * and leaves it in a folder, and the second opens such a folder, so the filling has to be complete
 * before it begins.
 */
import { DatabaseManager } from '../../src/service/storage/databaseManager.ts';
import { silentLogger } from '../../src/shared/logger.ts';
import { COMMON_WORD, madeText, numbers, RARE_WORD } from '../../tests/data/madeText.ts';
import { makeDictations } from '../../tests/data/makeDictations.ts';
import { makeNotes } from '../../tests/data/makeNotes.ts';
import type { Figure } from './figure.ts';

const RUNS = 101;

/** Texts that come one by one are read for the search soon after each. These have come all at once. */
export function readForSearch(database: DatabaseManager): void {
  // Asks again after each call, as one call need not get through all the texts that wait.
  while (database.sql('SELECT 1 FROM unindexed_texts').get()) database.words.index.catchUp();
}

/** Leaves a database with 10,000 notes of two kilobytes and 100,000 dictations in a folder. */
export async function fillDatabase(userData: string): Promise<Figure> {
  const database = new DatabaseManager({ userData, logger: silentLogger });
  makeNotes(database.importedNotes);
  makeDictations(database);
  const search = () => database.noteSearch.searchNotes(COMMON_WORD);
  // Has to come before the reading below, after which no text would be waiting any more.
  const afterImport = await figure('Search while a large import is still read', 120, search, 5);
  readForSearch(database);
  database.db?.close();
  return afterImport;
}

export async function storageFigures(userData: string): Promise<Figure[]> {
  const { noteLists, noteSearch, notes, db } = new DatabaseManager({ userData, logger: silentLogger });
  const random = numbers(1);
  // The saving comes last because it changes notes that the searches read. Its runs 0 to 100 take
  // the notes 1 to 101, each of them once.
  const figures = [
    await figure('First page of the note list', 5, () => noteLists.getNotesPage({})),
    await figure('Search in all notes for a common word', 10, () => noteSearch.searchNotes(COMMON_WORD)),
    await figure('Search in all notes for a rare word', 2, () => noteSearch.searchNotes(RARE_WORD)),
    await figure('Saving a note', 2, (run) => notes.updateNote(run + 1, { content: madeText(random, 2000) })),
  ];
  db?.close();
  return figures;
}

async function figure(
  name: string,
  aim: number,
  act: (run: number) => unknown,
  runs = RUNS,
): Promise<Figure> {
  const values: number[] = [];
  for (let run = 0; run < runs; run++) {
    const startedAt = performance.now();
    // Waits for a promise, and takes a plain result just as well.
    await act(run);
    values.push(performance.now() - startedAt);
  }
  return { name, unit: 'ms', aim, values };
}
