import type { ProgramOutcome } from '../../core/processes/runProgram.ts';
import type { OutsidePrograms } from '../outsidePrograms.ts';

/** The helper's word for a hotkey that is held: until its release its owner gets every key. */
export const HOTKEY_HELD = 4;

/** For one try, on a busy machine. Whoever gave up earlier would press the keys twice. */
const TRY_MS = 10_000;
/** The user talks on while he holds it. */
const LONGEST_HOLD_MS = 15 * 60_000;

/** Has our own helper press keys on X11, once no hotkey is held any more. */
export async function pressWithHelper(
  programs: Pick<OutsidePrograms, 'run'>,
  helper: string,
  args: readonly string[],
): Promise<ProgramOutcome> {
  for (const end = Date.now() + LONGEST_HOLD_MS; ; ) {
    const outcome = await programs.run(helper, args, { timeoutMs: TRY_MS });
    if (outcome.code !== HOTKEY_HELD || Date.now() >= end) return outcome;
  }
}
