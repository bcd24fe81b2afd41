import { existsSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { type ApplicationFolders, applicationFolders } from '../core/processes/applicationFolders.ts';
import { becomesExecutable, helperPlaces, mayExecute } from '../core/processes/binaryResolver.ts';
import { runProgram } from '../core/processes/runProgram.ts';
import { followProgram } from './followProgram.ts';
import { KeptHelper } from './keptHelper.ts';

/** What text insertion runs. Passed in, so that a test can stand for any desktop. */
export interface OutsidePrograms {
  run: typeof runProgram;
  follow: typeof followProgram;
  /** Whether a program of this name is on the search path. */
  commandExists(command: string): boolean;
  /** A helper that comes with the application. Looked up once; a missing one stays missing until the next start. */
  helper(name: string): string | null;
  /** Any other file or folder that comes with the application. */
  resource(name: string): string | null;
  /** Ends what is kept running. */
  stop(): void;
}

const KEPT = 'linux-fast-paste';
/** What it does at once. Other work of it lasts, and would hold up the next paste. */
const isQuick = (args: readonly string[]) =>
  args.every((arg) => /^(--active-window|--window|--copy|--terminal|--shift-insert|\d+)$/.test(arg));

export function outsidePrograms(folders: ApplicationFolders = applicationFolders()): OutsidePrograms {
  const helpers = new Map<string, string | null>();
  let kept: KeptHelper | null = null;
  return {
    run: (program, args, options = {}) => {
      const { timeoutMs } = options;
      const takesPipe = program === helpers.get(KEPT) && timeoutMs !== undefined && isQuick(args);
      if (!takesPipe) return runProgram(program, args, options);
      kept ??= new KeptHelper(program);
      return kept.run(args, timeoutMs);
    },
    follow: followProgram,
    stop: () => kept?.stop(),
    commandExists: (command) =>
      (process.env.PATH ?? '').split(delimiter).some((folder) => folder && mayExecute(join(folder, command))),
    helper: (name) => {
      if (!helpers.has(name)) helpers.set(name, findHelper(name, folders));
      return helpers.get(name) ?? null;
    },
    resource: (name) => helperPlaces(name, folders).find((path) => existsSync(path)) ?? null,
  };
}

function findHelper(name: string, folders: ApplicationFolders): string | null {
  const places = helperPlaces(name, folders);
  return places.find(becomesExecutable) ?? null;
}
