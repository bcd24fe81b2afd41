/*
 * Takes one table through starts, an update and finishes, and checks that one counter numbers the
 * changes of different downloads and that a repeated start changes nothing.
 */
import { expect, test } from 'vitest';
import { LocalModelDownloadStatus } from './localModelDownloadStatus.ts';

test('every change of any download takes the next number', () => {
  const table = new LocalModelDownloadStatus();
  const started = table.start('whisper', 'base');
  expect(started.sequence).toBe(1);
  expect(table.start('whisper', 'base')).toBe(started);
  // This download was never started, so the update first stores a fresh record as 2 and then the
  // change as 3.
  expect(table.update('parakeet', 'base', { progress: 7 })).toMatchObject({ progress: 7, sequence: 3 });
  expect(table.getActiveDownloads().map(({ modelType }) => modelType)).toEqual(['whisper', 'parakeet']);

  expect(table.finish('whisper', 'other')).toBe(null);
  expect(table.finish('whisper', 'base')).toMatchObject({ modelId: 'base', sequence: 4 });
  expect(table.has('whisper', 'base')).toBe(false);
  expect(table.start('whisper', 'base').sequence).toBe(5);
});
