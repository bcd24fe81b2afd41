import type { ProgramOutcome, RunOptions } from '../../core/processes/runProgram.ts';
import type { OutsidePrograms } from '../outsidePrograms.ts';

const PASTE_COMMAND_MS = 2000;

export class PasteTimeout extends Error {}

/** Whatever else pressed the keys would lose them too. */
export class NoOtherWay extends Error {}

export interface PasteCommand extends Pick<RunOptions, 'input' | 'timeoutMs'> {
  program: string;
  args: string[];
  /** What messages call it. */
  label?: string;
  /** All that it prints when it was obeyed. */
  expectedOutput?: string;
}

/** Runs one program that presses keys. Fails unless it says in time that it did. */
export async function runPasteCommand(
  programs: Pick<OutsidePrograms, 'run'>,
  { program, args, label = program, expectedOutput, input, timeoutMs = PASTE_COMMAND_MS }: PasteCommand,
): Promise<void> {
  const options = { timeoutMs, ...(input !== undefined && { input }) };
  const outcome = await programs.run(program, args, options);
  demandSuccess(outcome, label);
  const output = outcome.stdout.trim();
  if (expectedOutput !== undefined && output !== expectedOutput) throw new Error(`${label} said: ${output}`);
}

export function demandSuccess(outcome: ProgramOutcome, label: string): void {
  const { ended, error, code, stdout, stderr } = outcome;
  if (error) throw error;
  if (ended === 'timeout') throw new PasteTimeout(`${label} timed out`);
  const details = stderr.trim() || stdout.trim();
  if (code !== 0) throw new Error(`${label} exited with code ${code}${details && `: ${details}`}`);
}
