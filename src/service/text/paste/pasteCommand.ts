import type { RunOptions } from '../../core/processes/runProgram.ts';
import type { OutsidePrograms } from '../outsidePrograms.ts';

const PASTE_COMMAND_MS = 2000;

export class PasteTimeout extends Error {}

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
  const { ended, error, code, stdout, stderr } = await programs.run(program, args, options);
  if (error) throw error;
  if (ended === 'timeout') throw new PasteTimeout(`${label} timed out`);
  const obeyed = expectedOutput === undefined || stdout.trim() === expectedOutput;
  if (code === 0 && obeyed) return;
  const details = stderr.trim() || stdout.trim();
  throw new Error(`${label} exited with code ${code}${details && `: ${details}`}`);
}
