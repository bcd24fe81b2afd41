/*
 * Spawns a writer process on a temporary folder, kills it with SIGKILL at a random moment, then
 * checks what is left on disk. The writer reports ids as JSON lines on its stdout, and `hear`
 * gathers them in `progress`, against which the folder is judged. Both last through all rounds of
 * the test, so each round builds on what earlier kills left behind.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { setTimeout as delay } from 'node:timers/promises';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { faultsOf, noteFilesOf, type Progress, startStorage } from './testing/storageOnDisk.ts';

const KILLS = 8;
const LONGEST_LIFE = 300;
const WRITER = join(import.meta.dirname, 'testing/writer.ts');

let userData: string;
let progress: Progress;

beforeEach(() => {
  userData = mkdtempSync(join(tmpdir(), 'orvane-killed-'));
  progress = { stored: new Set(), doomed: new Set() };
});
afterEach(() => rmSync(userData, { recursive: true, force: true }));

function hear(line: string): void {
  const { stored = [], doomed = [] } = JSON.parse(line) as { stored?: number[]; doomed?: number[] };
  for (const id of stored) progress.stored.add(id);
  for (const id of doomed) progress.doomed.add(id);
}

/** Lets it write for a moment, and kills it in the middle of whatever it does then. */
async function writeUntilKilled(): Promise<void> {
  const writer = spawn(process.execPath, ['--import', 'tsx', WRITER, userData], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  const exit = once(writer, 'exit');
  const lines = createInterface(writer.stdout).on('line', hear);
  const heardAll = once(lines, 'close');
  // A writer that dies at startup ends this wait too, and then fails the expectation on its exit
  // instead of hanging the test.
  await Promise.race([once(lines, 'line'), exit]);
  await delay(Math.random() * LONGEST_LIFE);
  writer.kill('SIGKILL');
  expect(await exit).toEqual([null, 'SIGKILL']);
  // Lines may still be in the pipe after the exit, so `progress` is complete only when the reader
  // has closed.
  await heardAll;
}

test('a kill at any moment leaves the notes whole, and loses none', async () => {
  for (let kill = 0; kill < KILLS; kill++) {
    await writeUntilKilled();
    expect(faultsOf(userData, progress)).toEqual([]);

    const { database, recordings, trash, enableFiles, stop } = startStorage(userData);
    await trash.sweepMeetingAudio();
    expect(recordings.owners().filter((owner) => !owner)).toEqual([]);
    await enableFiles();
    const { found, wanted } = noteFilesOf(userData, database);
    expect(found).toEqual(wanted);
    stop();
  }
  expect(progress.doomed.size).toBeGreaterThan(0);
});
