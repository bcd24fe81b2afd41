import { type ChildProcess, type SpawnOptions, spawn } from 'node:child_process';
import { existsSync } from 'node:fs';
import { SECRET_KEYS } from '../../../shared/config/secretSlots.ts';

export interface LaunchOptions extends Omit<SpawnOptions, 'env' | 'shell'> {
  /** Laid over the service's own environment; `undefined` takes a variable away. */
  env?: NodeJS.ProcessEnv;
  /** For a child that works until it is told to stop: nobody tells it once the service has been killed. Linux only. */
  endsWithService?: boolean;
}

const SETPRIV = '/usr/bin/setpriv';
/**
 * Has the kernel send a signal when the parent is gone, and becomes the program that it is given: unless the parent, whose
 * number comes next, was gone before that. A server that is just starting can overlook a gentler one, and nobody repeats it.
 */
const SET_PARENT_DEATH_SIGNAL = [
  '--pdeathsig',
  'KILL',
  'sh',
  '-c',
  '[ "$PPID" = "$0" ] && exec "$@"',
] as const;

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
  { endsWithService = false, ...options }: LaunchOptions = {},
): ChildProcess {
  const start: SpawnOptions = { windowsHide: true, ...options, env: childEnvironment(options.env) };
  return endsWithService && existsSync(SETPRIV)
    ? spawn(SETPRIV, [...SET_PARENT_DEATH_SIGNAL, String(process.pid), program, ...args], start)
    : spawn(program, args, start);
}
