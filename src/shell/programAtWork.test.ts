/*
 * Runs real shell programs and checks two things that rest on the process states the kernel
 * reports: that watchProgram tells steady work from rest and from work with pauses, and that
 * untilAtRest holds on while a program is stopped.
 */
import { spawn } from 'node:child_process';
import { expect, it, onTestFinished, vi } from 'vitest';
import { delay } from '../shared/async/delay.ts';
import { untilAtRest, watchProgram } from './programAtWork.ts';

it.each([
  ['works', 'while :; do :; done', true],
  ['rests', 'sleep 60', false],
  ['works, but pauses', 'while :; do sleep 0.02; done', false],
])('knows whether a program that another one has started %s', async (_what, command, expected) => {
  const program = spawn('sh', ['-c', `sh -c '${command}' & wait`], { detached: true });
  // A negative id signals the whole process group, which detached made this shell the leader of,
  // so the inner shell ends too.
  onTestFinished(() => void process.kill(-(program.pid ?? 0)));
  // Both take a moment to begin
  await delay(500);
  const isBusy = async () => {
    const busyAt = watchProgram(program.pid ?? 0);
    // Looking every 5 ms or so catches a pause of 20 ms, which starts the 300 ms of unbroken work
    // anew.
    for (const end = Date.now() + 600; Date.now() < end; await delay(5)) busyAt();
    return Date.now() - busyAt() < 100;
  };
  await expect.poll(isBusy).toBe(expected);
});

it('waits until a program goes on that was kept from its work', async () => {
  const program = spawn('sleep', ['60']);
  onTestFinished(() => void program.kill('SIGKILL'));
  program.kill('SIGSTOP');
  const isAtRest = vi.fn();
  const waiting = untilAtRest(program.pid ?? 0, 60_000).then(isAtRest);
  await delay(300);
  expect(isAtRest).not.toHaveBeenCalled();
  program.kill('SIGCONT');
  await waiting;
});
