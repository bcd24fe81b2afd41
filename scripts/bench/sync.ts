/*
 * Measures how long syncing takes between two test devices and a cloud in a child process. The
 * first device gets the notes, turns sync on and uploads; the second unlocks with what that
 * returned and downloads, then repeats passes that find nothing new. Each timed pass must leave no
 * error and no pending change, or the whole run fails.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { TestDevice } from '../../src/service/sync/testing/testDevice.ts';
import { makeNotes } from '../../tests/data/makeNotes.ts';
import type { Figure } from './figure.ts';

const CLOUD = new URL('../../tests/servers/cloud/main.ts', import.meta.url).pathname;
const IDLE_PASSES = 51;

async function timedPass(device: TestDevice): Promise<number> {
  const startedAt = performance.now();
  const { error, pending } = await device.sync();
  if (error || pending > 0) throw new Error(`The pass left ${pending} changes: ${error?.message}`);
  return performance.now() - startedAt;
}

async function firstSync(direction: string, device: TestDevice): Promise<Figure[]> {
  const delays = monitorEventLoopDelay({ resolution: 1 });
  delays.enable();
  const took = await timedPass(device);
  delays.disable();
  // The histogram counts nanoseconds: a longest delay of 50,000,000 becomes 50 ms.
  return [
    { name: `First sync of 10,000 notes, ${direction}`, unit: 'ms', aim: 20_000, values: [took] },
    { name: '  the longest that it holds the service up', unit: 'ms', aim: 100, values: [delays.max / 1e6] },
  ];
}

/** The cloud has a process of its own, so its work is not taken for the service's. */
export async function syncFigures(): Promise<Figure[]> {
  const cloud = spawn(process.execPath, ['--import', 'tsx', CLOUD, '0'], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  // Only the first chunk of output is read, so the address has to be in it.
  const url = /http:\S+/.exec(String(await once(cloud.stdout, 'data')))?.[0] ?? '';
  const [first, second] = [new TestDevice(url), new TestDevice(url)];
  try {
    makeNotes(first.database.importedNotes);
    for (const device of [first, second]) await device.signIn('ada@example.org');
    await second.bridge.syncUnlockWithRecovery(await first.turnSyncOn());
    // The upload is awaited before the download starts, or the second device would find too
    // little.
    const figures = [...(await firstSync('up', first)), ...(await firstSync('down', second))];
    const values: number[] = [];
    while (values.length < IDLE_PASSES) values.push(await timedPass(second));
    return [...figures, { name: 'A sync pass with nothing to do', unit: 'ms', aim: 5, values }];
  } finally {
    // A failed pass ends here too, so no child process outlives the run.
    cloud.kill();
    for (const device of [first, second]) await device.remove();
  }
}
