import type { ProgramOutcome } from '../../core/processes/runProgram.ts';
import type { OutsidePrograms } from '../outsidePrograms.ts';

/** The helper's word for a hotkey that is held: until its release its owner gets every key. */
export const HOTKEY_HELD = 4;

export interface Patience {
  /** For one try. */
  timeoutMs: number;
  /** For the release of a hotkey. */
  longestHoldMs: number;
}

/** Has our own helper press keys on X11, once no hotkey is held any more. */
export async function pressWithHelper(
  programs: Pick<OutsidePrograms, 'run'>,
  helper: string,
  args: readonly string[],
  { timeoutMs, longestHoldMs }: Patience,
): Promise<ProgramOutcome> {
  for (const end = Date.now() + longestHoldMs; ; ) {
    const outcome = await programs.run(helper, args, { timeoutMs });
    if (outcome.code !== HOTKEY_HELD || Date.now() >= end) return outcome;
  }
}
