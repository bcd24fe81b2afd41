import { once } from 'node:events';
import { setPriority } from 'node:os';
import { basename } from 'node:path';
import { createAbortError } from '../../../shared/async/abortError.ts';
import { attempt } from '../../../shared/attempt.ts';
import { PASS_NICENESS } from '../../../shared/meetings/passPriority.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import { launchChild } from '../../core/processes/launchChild.ts';
import { gracefulStopProcess } from '../../core/processes/stopProcess.ts';
import { wavSeconds } from '../../speakers/diarization/diarizationManager.ts';

const SHORTEST_LIMIT_MS = 2 * 3_600_000;
/** The largest models need about twice as long as people spoke, and more on a busy machine. */
const LIMIT_FACTOR = 5;
const KEPT_ERROR_OUTPUT = 300;

export const cancelled = (): Error => createAbortError('Cancelled');

export function assertNotCancelled(signal: AbortSignal | undefined): void {
  if (signal?.aborted) throw cancelled();
}

/** For so long an engine may work on one track. */
export const runLimitMs = (wav: string): number =>
  Math.max(SHORTEST_LIMIT_MS, Math.ceil(LIMIT_FACTOR * wavSeconds(wav) * 1000));

/** Another try would take as long and come to the same end. */
export class TimeLimitError extends Error {
  constructor(program: string, limitMs: number) {
    super(`${program} did not finish within ${Math.round(limitMs / 60_000)} minutes`);
  }
}

/** Runs a program on a track and answers what it prints. */
export async function runHelper(
  program: string,
  args: readonly string[],
  { wav, signal }: { wav: string; signal?: AbortSignal | undefined },
): Promise<string> {
  assertNotCancelled(signal);
  const child = launchChild(program, args, {
    stdio: ['ignore', 'pipe', 'pipe'],
    detached: process.platform !== 'win32',
    endsWithService: true,
  });
  const { pid } = child;
  if (pid !== undefined) attempt(() => setPriority(pid, PASS_NICENESS), undefined);
  let [output, errors] = ['', ''];
  child.stdout?.setEncoding('utf8').on('data', (text: string) => {
    output += text;
  });
  child.stderr?.setEncoding('utf8').on('data', (text: string) => {
    errors = (errors + text).slice(-KEPT_ERROR_OUTPUT);
  });
  const stop = () => void gracefulStopProcess(child);
  const limitMs = runLimitMs(wav);
  let isTooLate = false;
  const timer = setTimeout(() => {
    isTooLate = true;
    stop();
  }, limitMs);
  signal?.addEventListener('abort', stop);
  const [code] = await once(child, 'close').finally(() => {
    clearTimeout(timer);
    signal?.removeEventListener('abort', stop);
  });
  assertNotCancelled(signal);
  if (isTooLate) throw new TimeLimitError(basename(program), limitMs);
  if (code !== 0) throw new Error(`${basename(program)} exited ${code}: ${errors.trim()}`);
  return output;
}

/** The record on a program's last line. What it prints before that is progress. */
export function lastRecord(output: string): Record<string, unknown> {
  try {
    return Object(JSON.parse(output.trim().split('\n').at(-1) ?? ''));
  } catch (failure) {
    throw new Error(`Unreadable helper output: ${messageOf(failure)}`);
  }
}
