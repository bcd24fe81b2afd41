import type { Environment } from '../../../shared/brand.ts';
import { runProgram } from '../../core/processes/runProgram.ts';
import { START_MS } from './connectDesktopBus.ts';

/** What a tool says of its failure is read, too. */
const IN_ENGLISH = { LANGUAGE: 'C' };

/** Runs a tool of the desktop to its end and answers what it printed. */
export type DesktopTools = (tool: string, ...args: string[]) => Promise<string>;

export const desktopTools =
  (environment: Environment): DesktopTools =>
  async (tool, ...args) => {
    const run = await runProgram(tool, args, { env: { ...environment, ...IN_ENGLISH }, timeoutMs: START_MS });
    if (run.code === 0) return run.stdout.trim();
    throw new Error(
      `${tool} ${args[0]}: ${run.stderr.trim() || run.error?.message || `ended by ${run.ended}`}`,
    );
  };
