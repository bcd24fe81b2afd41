import { once } from 'node:events';
import { basename } from 'node:path';
import { createAbortError } from '../../../shared/async/abortError.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import { launchChild } from '../../core/processes/launchChild.ts';
import { gracefulStopProcess } from '../../core/processes/stopProcess.ts';

export const RUN_TIMEOUT_MS = 2 * 3_600_000;
const KEPT_ERROR_OUTPUT = 300;

export const cancelled = (): Error => createAbortError('Cancelled');

export function assertNotCancelled(signal: AbortSignal | undefined): void {
  if (signal?.aborted) throw cancelled();
}

/** Runs a helper program and answers the record on its last line. What it prints before that is progress. */
export async function runHelper(
  program: string,
  args: readonly string[],
  signal?: AbortSignal,
): Promise<Record<string, unknown>> {
  assertNotCancelled(signal);
  const child = launchChild(program, args, {
    stdio: ['ignore', 'pipe', 'pipe'],
    detached: process.platform !== 'win32',
    endsWithService: true,
  });
  let [output, errors] = ['', ''];
  child.stdout?.setEncoding('utf8').on('data', (text: string) => {
    output += text;
  });
  child.stderr?.setEncoding('utf8').on('data', (text: string) => {
    errors = (errors + text).slice(-KEPT_ERROR_OUTPUT);
  });
  const stop = () => void gracefulStopProcess(child);
  const timer = setTimeout(stop, RUN_TIMEOUT_MS);
  signal?.addEventListener('abort', stop);
  const [code] = await once(child, 'close').finally(() => {
    clearTimeout(timer);
    signal?.removeEventListener('abort', stop);
  });
  assertNotCancelled(signal);
  if (code !== 0) throw new Error(`${basename(program)} exited ${code}: ${errors.trim()}`);
  try {
    return Object(JSON.parse(output.trim().split('\n').at(-1) ?? ''));
  } catch (failure) {
    throw new Error(`Unreadable helper output: ${messageOf(failure)}`);
  }
}
