/*
 * Starts instances on a temporary folder of user data and checks that a single one gets the lock
 * while the others hand it their arguments, also when a killed process has left its socket there.
 * The folder is made anew for each test, so no socket passes from one to the next.
 */
import { spawnSync } from 'node:child_process';
import { mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { singleInstance } from './singleInstance.ts';

let userData: string;
beforeEach(() => {
  userData = mkdtempSync(join(tmpdir(), 'orvane-instance-'));
});
afterEach(() => rmSync(userData, { recursive: true }));

/** Leaves the socket of an instance that was killed. */
function crash(): void {
  const path = JSON.stringify(join(userData, 'instance.sock'));
  // SIGKILL gives the process no chance to remove the socket, as an ordinary close would.
  const script = `require('net').createServer().listen(${path}, () => process.kill(process.pid, 'SIGKILL'))`;
  expect(spawnSync(process.execPath, ['-e', script]).signal).toBe('SIGKILL');
  expect(readdirSync(userData)).toEqual(['instance.sock']);
}

it.each([
  ['', () => undefined],
  [' after a crash', crash],
])(
  'lets one of several starts at the same moment%s through, which hears of the others',
  async (_, before) => {
    before();
    const heard: string[][] = [];
    const starts = ['a', 'b', 'c'].map((name) =>
      singleInstance(userData, [name], (argv) => heard.push(argv)),
    );
    // Three starts give one lock and two nulls, so one lock is left here and two lists of
    // arguments are to be heard.
    const [first, ...others] = (await Promise.all(starts)).filter((lock) => lock !== null);
    expect([first !== undefined, others]).toEqual([true, []]);
    await vi.waitFor(() => expect(heard).toHaveLength(2));
    first?.stop();
  },
);

it('takes the place of an instance that crashed', async () => {
  crash();
  const lock = await singleInstance(userData, [], () => undefined);
  expect(lock).not.toBeNull();
  lock?.stop();
});
