import { spawn } from 'node:child_process';
import { expect, it, onTestFinished } from 'vitest';
import { watchProgram } from './programAtWork.ts';

it.each([
  ['works', 'while :; do :; done', true],
  ['rests', 'sleep 60', false],
])('knows whether a program that another one has started %s', async (_what, command, expected) => {
  const program = spawn('sh', ['-c', `sh -c '${command}' & wait`], { detached: true });
  onTestFinished(() => void process.kill(-(program.pid ?? 0)));
  const isAtWork = () => watchProgram(program.pid ?? 0)();
  // Both take a moment to begin
  await expect.poll(isAtWork).toBe(expected);
});
