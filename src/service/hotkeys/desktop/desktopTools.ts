import type { Environment } from '../../../shared/brand.ts';
import { runProgram } from '../../core/processes/runProgram.ts';

const TOOL_MS = 5000;

/** Runs a tool of the desktop to its end and answers what it printed. */
export type DesktopTools = (tool: string, ...args: string[]) => Promise<string>;

export const desktopTools =
  (environment: Environment): DesktopTools =>
  async (tool, ...args) => {
    const run = await runProgram(tool, args, { env: environment, timeoutMs: TOOL_MS });
    if (run.code === 0) return run.stdout.trim();
    throw new Error(
      `${tool} ${args[0]}: ${run.stderr.trim() || run.error?.message || `ended by ${run.ended}`}`,
    );
  };
