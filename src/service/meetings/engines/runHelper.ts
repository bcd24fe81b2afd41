import { once } from 'node:events';
import { basename } from 'node:path';
import { createAbortError } from '../../../shared/async/abortError.ts';
import { attempt } from '../../../shared/attempt.ts';
import { isHeardPiece } from '../../../shared/meetings/words/hearTrack.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import { launchChild } from '../../core/processes/launchChild.ts';
import { gracefulStopProcess } from '../../core/processes/stopProcess.ts';
import { wavSeconds } from '../../speakers/diarization/diarizationManager.ts';
import type { RunOptions } from './engineDeps.ts';

const SHORTEST_LIMIT_MS = 2 * 3_600_000;
/** The largest models need about twice as long as people spoke, and more on a busy machine. */
const LIMIT_FACTOR = 5;
const KEPT_ERROR_OUTPUT = 300;
const HEARD = '{"heard":';

export const cancelled = (): Error => createAbortError('Cancelled');

export function assertNotCancelled(signal: AbortSignal | undefined): void {
  if (signal?.aborted) throw cancelled();
}

/** For so long an engine may work on one track. */
export const runLimitMs = (wav: string): number =>
  Math.max(SHORTEST_LIMIT_MS, LIMIT_FACTOR * wavSeconds(wav) * 1000);

/** Another try would take as long and come to the same end. */
export class TimeLimitError extends Error {
  constructor(program: string, limitMs: number) {
    super(`${program} did not finish within ${Math.round(limitMs / 60_000)} minutes`);
  }
}

/** Runs a helper program on a track and answers the record on its last line. What it prints before that is progress. */
export async function runHelper(
  program: string,
  args: readonly string[],
  { wav, signal, onHeard, pieces }: { wav: string } & Pick<RunOptions, 'signal' | 'onHeard' | 'pieces'>,
): Promise<Record<string, unknown>> {
  assertNotCancelled(signal);
  const child = launchChild(program, args, {
    stdio: ['ignore', 'pipe', 'pipe'],
    detached: process.platform !== 'win32',
    endsWithService: true,
  });
  let [unread, answer, errors] = ['', '', ''];
  const takeProgress = (line: string) => {
    const { heard, piece } = Object(attempt(() => JSON.parse(line), null));
    if (isHeardPiece(piece)) pieces?.add(piece);
    if (Number.isFinite(heard)) onHeard?.(heard);
  };
  child.stdout?.setEncoding('utf8').on('data', (text: string) => {
    const lines = (unread + text).split('\n');
    unread = lines.pop() ?? '';
    for (const line of lines) {
      if (line.startsWith(HEARD)) takeProgress(line);
      else answer = line || answer;
    }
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
  try {
    return Object(JSON.parse(unread || answer));
  } catch (failure) {
    throw new Error(`Unreadable helper output: ${messageOf(failure)}`);
  }
}
