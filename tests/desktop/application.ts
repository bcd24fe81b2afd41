import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { delay } from '../../src/shared/async/delay.ts';
import type { Desktop } from './desktopSession.ts';

const PROGRAM = new URL('../../dist/service/main.mjs', import.meta.url).pathname;
const START_SCRIPT = new URL('../../scripts/start', import.meta.url).pathname;

/** Before a test's own limit, which would not show the log. */
const LIMIT_MS = 100_000;

/** The built application, running on a virtual desktop. */
export interface Application {
  readonly process: ChildProcess;
  /** Everything it has printed so far. */
  readonly log: string;
  /**
   * Settles when it has printed the text, and fails when it ends without that. What stands before `from`, a former
   * length of the log, does not count.
   */
  waitFor(text: string, from?: number): Promise<void>;
  /** Its exit code, or the signal that ended it. */
  ended(): Promise<number | NodeJS.Signals | null>;
  quit(): Promise<number | NodeJS.Signals | null>;
}

export const startApplication = (
  desktop: Desktop,
  args: string[] = [],
  env: NodeJS.ProcessEnv = {},
): Application => follow(process.execPath, [PROGRAM, ...args], { ...desktop.env, ...env });

/** As a user does who has the sources. */
export const startWithScript = (
  desktop: Desktop,
  args: string[] = [],
  env: NodeJS.ProcessEnv = {},
): Application => follow(START_SCRIPT, args, { ...desktop.env, ...env });

/** `command` starts it in another way; the arguments follow. */
export const startWithCommand =
  ([program = '', ...first]: readonly string[]) =>
  (desktop: Desktop, args: string[] = [], env: NodeJS.ProcessEnv = {}): Application =>
    follow(program, [...first, ...args], { ...desktop.env, ...env });

/** The processes of the application on this desktop, also those that it has started itself. */
export async function runningOn(desktop: Desktop): Promise<number[]> {
  const ofThisHome = `for id in $(pgrep -f "^[^ ]*node.* ${PROGRAM}"); do
    grep -qz "^HOME=$HOME$" /proc/$id/environ && echo $id; done; true`;
  return (await desktop.run('sh', ['-c', ofThisHome])).split('\n').filter(Boolean).map(Number);
}

/** Ends all of them. */
export async function endRunning(desktop: Desktop): Promise<void> {
  for (const id of await runningOn(desktop)) process.kill(id);
  while ((await runningOn(desktop)).length > 0) await delay(100);
}

function follow(program: string, args: string[], env: NodeJS.ProcessEnv): Application {
  const child = spawn(program, args, { env, stdio: ['ignore', 'pipe', 'pipe'] });
  let log = '';
  for (const stream of [child.stdout, child.stderr]) {
    stream.setEncoding('utf8').on('data', (text: string) => {
      log += text;
    });
  }
  const ended = async () => {
    if (child.exitCode === null && child.signalCode === null) await once(child, 'exit');
    return child.exitCode ?? child.signalCode;
  };
  return {
    process: child,
    get log() {
      return log;
    },
    async waitFor(text, from = 0) {
      for (const end = Date.now() + LIMIT_MS; !log.includes(text, from); ) {
        if (Date.now() > end) throw new Error(`No "${text}" in:\n${log.slice(from)}`);
        if (child.exitCode !== null || child.signalCode) throw new Error(`Ended without "${text}":\n${log}`);
        await delay(10);
      }
    },
    ended,
    async quit() {
      child.kill('SIGTERM');
      return ended();
    },
  };
}
