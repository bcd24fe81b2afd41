import { existsSync, readdirSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { DatabaseManager } from './databaseManager.ts';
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

test('a backup that is put in the place of the open database stays as it was, and so does that one', () => {
  const { database, userData, logger } = bed;
  const path = databasePath(userData);
  const triggers = (store: DatabaseManager) => store.snippets.getSnippets().map(({ trigger }) => trigger);
  database.snippets.setSnippets([{ trigger: 'old', replacement: 'a' }]);
  database.sql('VACUUM INTO ?').run(`${path}.backup`);
  database.snippets.setSnippets([{ trigger: 'new', replacement: 'b' }]);
  expect(database.isReplaced()).toBe(false);

  renameSync(`${path}.backup`, path);
  expect(database.isReplaced()).toBe(true);
  database.snippets.setSnippets([{ trigger: 'newest', replacement: 'c' }]);
  database.close();
  const restored = new DatabaseManager({ userData, logger });
  expect(triggers(restored)).toEqual(['old']);
  restored.close();

  const [kept = ''] = readdirSync(userData).filter((name) => name.includes('-replaced-'));
  renameSync(join(userData, kept), path);
  const earlier = new DatabaseManager({ userData, logger });
  expect(triggers(earlier)).toEqual(['newest']);
  writeFileSync(join(userData, kept), 'another one');
  earlier.cleanup();
  expect(readdirSync(userData).filter((name) => name.endsWith('.db'))).toEqual([]);
});

test('development has a file of its own', () => {
  vi.stubEnv('NODE_ENV', 'development');
  const path = databasePath('/data');
  vi.unstubAllEnvs();
  expect([path, databasePath('/data')]).toEqual(['/data/transcriptions-dev.db', '/data/transcriptions.db']);
});
