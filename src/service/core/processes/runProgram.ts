import type { ChildProcess } from 'node:child_process';
import { type LaunchOptions, launchChild } from './launchChild.ts';
import { killProcess } from './stopProcess.ts';

export interface RunOptions extends Pick<LaunchOptions, 'cwd' | 'env' | 'endsWithService'> {
  /** Kills it by force after this long. */
  timeoutMs?: number;
  /** Kills it by force when it fires. */
  signal?: AbortSignal | undefined;
  /** Written to its standard input, which is closed otherwise. */
  input?: string | Uint8Array;
  /** `false` for a program that leaves a part of itself in the background, which would hold the output open. */
  readsOutput?: boolean;
  /** Drops what comes after about this many bytes. */
  outputLimit?: number;
  /** Of its output; `latin1` keeps each byte as it is. */
  encoding?: 'utf8' | 'latin1';
}

/** More than a clipboard holds. A text of half a gigabyte, which a program that hangs soon prints, ends this process. */
const OUTPUT_LIMIT = 64 << 20;

export interface ProgramOutcome {
  /** Null when it was killed or never started. */
  code: number | null;
  stdout: string;
  stderr: string;
  ended: 'itself' | 'timeout' | 'signal' | 'not-started';
  /** Why it could not be started. */
  error: NodeJS.ErrnoException | null;
}

/** Runs an outside program to its end. Never rejects: the outcome tells how it went. */
export function runProgram(
  program: string,
  args: readonly string[],
  {
    timeoutMs,
    signal,
    input,
    readsOutput = true,
    outputLimit = OUTPUT_LIMIT,
    encoding = 'utf8',
    ...launch
  }: RunOptions = {},
): Promise<ProgramOutcome> {
  return new Promise((resolve) => {
    const stdout: Buffer[] = [];
    const stderr: Buffer[] = [];
    let kept = 0;
    let timer: NodeJS.Timeout | undefined;
    let child: ChildProcess | undefined;
    const settle = (
      ended: ProgramOutcome['ended'],
      code: number | null = null,
      error: Error | null = null,
    ) => {
      clearTimeout(timer);
      signal?.removeEventListener('abort', abort);
      resolve({ ended, code, error, stdout: textOf(stdout, encoding), stderr: textOf(stderr, encoding) });
    };
    const keep = (pieces: Buffer[]) => (piece: Buffer) => {
      if (kept < outputLimit) pieces.push(piece);
      kept += piece.length;
    };
    const kill = (ended: 'timeout' | 'signal') => {
      // What it started can hold its output open when it has long ended
      const code = child?.exitCode ?? null;
      killProcess(child, 'SIGKILL');
      child?.stdout?.destroy();
      child?.stderr?.destroy();
      if (ended === 'timeout' && code !== null) settle('itself', code);
      else settle(ended);
    };
    const abort = () => kill('signal');

    if (signal?.aborted) return settle('signal');
    const output = readsOutput ? 'pipe' : 'ignore';
    try {
      child = launchChild(program, args, {
        ...launch,
        stdio: [input === undefined ? 'ignore' : 'pipe', output, output],
      });
    } catch (failure) {
      return settle('not-started', null, failure as Error);
    }
    child.on('error', (error) => settle('not-started', null, error));
    child.on('close', (code) => settle('itself', code));
    child.stdout?.on('data', keep(stdout));
    child.stderr?.on('data', keep(stderr));
    // A program may end without reading its input.
    child.stdin?.on('error', () => undefined);
    child.stdin?.end(input);
    signal?.addEventListener('abort', abort, { once: true });
    // After a halt of this process the time is up before it hears what the program has done in it
    const timeIsUp = () => setImmediate(kill, 'timeout');
    if (timeoutMs !== undefined) timer = setTimeout(timeIsUp, timeoutMs);
  });
}

const textOf = (pieces: Buffer[], encoding: BufferEncoding): string =>
  Buffer.concat(pieces).toString(encoding);
