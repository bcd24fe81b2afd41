import { existsSync } from 'node:fs';
import { expect, test, vi } from 'vitest';
import { databasePath } from './openDatabase.ts';
import { storageTestBed } from './testing/storageTestBed.ts';

const bed = storageTestBed();

test('an operation inside another lands with it or not at all', () => {
  const { database } = bed;
  const failing = () =>
    database.operation('Error doing two things', () => {
      database.snippets.setSnippets([{ trigger: 'a', replacement: 'b' }]);
      database.sql('INSERT INTO snippets (trigger) VALUES (?)').run('no replacement');
    });
  expect(failing).toThrow(/NOT NULL/);
  expect(database.snippets.getSnippets()).toEqual([]);
});

test('an erased database is gone, and every operation says so', () => {
  const { database, userData } = bed;
  database.cleanup();
  database.cleanup();
  expect([existsSync(databasePath(userData)), database.db]).toEqual([false, null]);
  expect(() => database.history.getTranscriptions()).toThrow('Database not initialized');
});

test('development has a file of its own', () => {
  vi.stubEnv('NODE_ENV', 'development');
  const path = databasePath('/data');
  vi.unstubAllEnvs();
  expect([path, databasePath('/data')]).toEqual(['/data/transcriptions-dev.db', '/data/transcriptions.db']);
});
