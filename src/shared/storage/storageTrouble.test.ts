/*
 * Checks how SQLite's codes are sorted: SQLITE_BUSY_SNAPSHOT falls in with SQLITE_BUSY, and a
 * broken constraint is no storage trouble.
 */
import { expect, test } from 'vitest';
import { codedError } from '../codedError.ts';
import { storageTroubleOf } from './storageTrouble.ts';

test.each([
  ['SQLITE_FULL', 'disk-full'],
  ['SQLITE_BUSY_SNAPSHOT', 'locked'],
  ['SQLITE_CORRUPT', 'damaged'],
  ['SQLITE_NOTADB', 'damaged'],
  ['SQLITE_IOERR_WRITE', 'unwritable'],
  ['SQLITE_CONSTRAINT', null],
])('%s is told as %s', (code, trouble) => {
  expect(storageTroubleOf(codedError('It was not stored', { code }))).toBe(trouble);
});
