import { DatabaseManager } from '../../src/service/storage/databaseManager.ts';
import { silentLogger } from '../../src/shared/logger.ts';
import { COMMON_WORD, madeText, numbers, RARE_WORD } from '../../tests/data/madeText.ts';
import { makeDictations } from '../../tests/data/makeDictations.ts';
import { makeNotes } from '../../tests/data/makeNotes.ts';
import type { Figure } from './figure.ts';

const RUNS = 101;

/** Leaves a database with 10,000 notes of two kilobytes and 100,000 dictations in a folder. */
export function fillDatabase(userData: string): void {
  const database = new DatabaseManager({ userData, logger: silentLogger });
  makeNotes(database.importedNotes);
  makeDictations(database);
  database.db?.close();
}

export function storageFigures(userData: string): Figure[] {
  const { noteLists, noteSearch, notes, db } = new DatabaseManager({ userData, logger: silentLogger });
  const random = numbers(1);
  const figures = [
    figure('First page of the note list', 5, () => noteLists.getNotesPage({})),
    figure('Search in all notes for a common word', 10, () => noteSearch.searchNotes(COMMON_WORD)),
    figure('Search in all notes for a rare word', 2, () => noteSearch.searchNotes(RARE_WORD)),
    figure('Saving a note', 2, (run) => notes.updateNote(run + 1, { content: madeText(random, 2000) })),
  ];
  db?.close();
  return figures;
}

function figure(name: string, aim: number, act: (run: number) => unknown): Figure {
  const values = Array.from({ length: RUNS }, (_, run) => {
    const startedAt = performance.now();
    act(run);
    return performance.now() - startedAt;
  });
  return { name, unit: 'ms', aim, values };
}
