import { type ChildProcess, type SpawnOptions, spawn } from 'node:child_process';
import { SECRET_KEYS } from '../../../shared/config/secretSlots.ts';

export interface LaunchOptions extends Omit<SpawnOptions, 'env' | 'shell'> {
  /** Laid over the service's own environment; `undefined` takes a variable away. */
  env?: NodeJS.ProcessEnv;
}

const secretNames = new Set<string>(SECRET_KEYS);

/** The service's environment holds the user's provider keys, which no other program may see. */
export function childEnvironment(
  changes: NodeJS.ProcessEnv = {},
  own: NodeJS.ProcessEnv = process.env,
): NodeJS.ProcessEnv {
  const variables = Object.entries({ ...own, ...changes });
  return Object.fromEntries(variables.filter(([name]) => !secretNames.has(name.toUpperCase())));
}

/** Every child process of the service starts here. Listen for its `error`: a missing program comes that way. */
export function launchChild(
  program: string,
  args: readonly string[],
  options: LaunchOptions = {},
): ChildProcess {
  return spawn(program, args, { windowsHide: true, ...options, env: childEnvironment(options.env) });
}
