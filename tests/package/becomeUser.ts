import { spawn } from 'node:child_process';
import { createInterface } from 'node:readline';
import { expect } from 'vitest';

const NOBODY = 65_534;

/** Takes the rights of root from this process. Answers how to run a shell's command with them all the same. */
export function becomeUser(): (command: string) => Promise<void> {
  const root = spawn('sh', { stdio: ['pipe', 'pipe', 'inherit'] });
  const lines = createInterface(root.stdout)[Symbol.asyncIterator]();
  if (process.getuid?.() === 0) {
    process.setgroups?.([]);
    process.setgid?.(NOBODY);
    process.setuid?.(NOBODY);
  }
  return async (command) => {
    root.stdin.write(`{ ${command}; } >&2; echo $?\n`);
    expect((await lines.next()).value).toBe('0');
  };
}
