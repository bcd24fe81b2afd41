import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { storageTestBed } from '../testing/storageTestBed.ts';
import { TrashClock } from './trashClock.ts';

const DAY = 86_400_000;
const TODAY = Date.UTC(2030, 5, 1);
const bed = storageTestBed();
let clock: TrashClock;

beforeEach(() => void vi.useFakeTimers({ toFake: ['Date'] }));
afterEach(() => void vi.useRealTimers());

/** The computer was off in between. Answers whether the note is still there. */
function start(day: number): boolean {
  vi.setSystemTime(TODAY + day * DAY);
  clock = new TrashClock(bed);
  return isThereOn(clock.start());
}

function isThereOn(until: number): boolean {
  bed.database.deletedNotes.purgeExpiredDeletedNotes(until);
  return bed.database.notes.getAllNoteIdsIncludingDeleted().length > 0;
}

function deleteNote(): void {
  const { id } = bed.database.notes.saveNote('a', 'b').note;
  const deletedAt = new Date().toISOString().slice(0, 19).replace('T', ' ');
  bed.database.sql('UPDATE notes SET deleted_at = ? WHERE id = ?').run(deletedAt, id);
}

test('a deleted note goes after 30 days, whatever else is done meanwhile', () => {
  start(0);
  deleteNote();
  expect([start(29), start(30), start(31)]).toEqual([true, true, false]);
});

test('at the first start after a long time it goes once the application has run for a while', () => {
  start(0);
  deleteNote();
  expect([start(50), isThereOn(clock.goOn())]).toEqual([true, false]);
});

test.each<[string, () => unknown]>([
  ['the database was put back', () => rmSync(join(bed.userData, 'last-start'))],
  [
    'the clock was wrong when it was deleted',
    () => {
      start(-60);
      bed.database.sql("UPDATE notes SET deleted_at = '2030-04-02 00:00:00'").run();
    },
  ],
  [
    'the clock was set while the application ran',
    () => {
      vi.setSystemTime(TODAY + 50 * DAY);
      clock.goOn();
    },
  ],
])('it has its 30 days anew where %s', (_case, happen) => {
  start(0);
  deleteNote();
  happen();
  expect([start(51), isThereOn(clock.goOn()), start(79)]).toEqual([true, true, true]);
  start(82);
  expect(start(83)).toBe(false);
});
