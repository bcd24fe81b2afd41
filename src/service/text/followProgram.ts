import type { Readable } from 'node:stream';
import { launchChild } from '../core/processes/launchChild.ts';
import { killProcess } from '../core/processes/stopProcess.ts';

export interface FollowOptions {
  /** Written to its standard input, which then ends. */
  input?: string | Uint8Array;
  /** Called with each whole line that it prints. */
  onLine(line: string): void;
}

export interface FollowedProgram {
  /** Settles when it has ended, or could not start. */
  readonly ended: Promise<{
    error: Error | null;
    stderr: string;
    /** What it printed after its last whole line. */
    rest: string;
  }>;
  stop(): void;
}

/** Runs a program that reports while it works. */
export function followProgram(
  program: string,
  args: readonly string[],
  { input = '', onLine }: FollowOptions,
): FollowedProgram {
  const child = launchChild(program, args, { stdio: 'pipe', endsWithService: true });
  let rest = '';
  let stderr = '';
  const read = (text: string) => {
    const lines = `${rest}${text}`.split('\n');
    rest = lines.pop() ?? '';
    for (const line of lines) onLine(line.replace(/\r$/, ''));
  };
  (child.stdout as Readable).setEncoding('utf8').on('data', read);
  (child.stderr as Readable).setEncoding('utf8').on('data', (text: string) => {
    stderr += text;
  });
  // A program may end without reading its input
  child.stdin?.on('error', () => undefined);
  child.stdin?.end(input);
  const ended: FollowedProgram['ended'] = new Promise((resolve) => {
    child.on('error', (error) => resolve({ error, stderr, rest }));
    child.on('close', () => resolve({ error: null, stderr, rest }));
  });
  return { ended, stop: () => killProcess(child, 'SIGKILL') };
}
