import { basename } from 'node:path';
import type { Logger } from '../../../shared/logger.ts';
import type { ProgramOutcome, RunOptions } from '../../core/processes/runProgram.ts';
import type { OutsidePrograms } from '../outsidePrograms.ts';

export interface MediaNeeds {
  programs: Pick<OutsidePrograms, 'run' | 'helper' | 'resource'>;
  logger: Logger;
}

/** One platform's way to the programs that play music and films. */
export interface MediaControl {
  /** Whether something was paused. Only that is resumed later; the next pause forgets it. */
  pause(): Promise<boolean>;
  resume(): Promise<boolean>;
  toggle(): Promise<boolean>;
}

const OUTPUT_BYTES = 1 << 20;
const DETAIL_LENGTH = 200;

export async function runMediaCommand(
  { programs, logger }: MediaNeeds,
  program: string,
  args: readonly string[],
  { timeoutMs = 3000, ...options }: Pick<RunOptions, 'timeoutMs' | 'readsOutput'> = {},
): Promise<ProgramOutcome> {
  const outcome = await programs.run(program, args, { ...options, timeoutMs, outputLimit: OUTPUT_BYTES });
  if (outcome.ended === 'timeout') {
    logger.warn('Media helper timed out', { program: basename(program), timeoutMs }, 'media');
  }
  return outcome;
}

/** What the log says of a command that failed. */
export const failureOf = ({ code, ended, stderr, error }: ProgramOutcome) => ({
  code,
  ended,
  reason: (error?.message ?? stderr.trim()).slice(0, DETAIL_LENGTH),
});
