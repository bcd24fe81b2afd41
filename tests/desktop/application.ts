import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { delay } from '../../src/shared/async/delay.ts';
import type { VirtualDesktop } from './virtualDesktop.ts';

const PROGRAM = new URL('../../dist/service/main.mjs', import.meta.url).pathname;

/** The built application, running on a virtual desktop. */
export interface Application {
  readonly process: ChildProcess;
  /** Everything it has printed so far. */
  readonly log: string;
  /** Settles when a printed line holds the text; fails when the application ends without one. */
  waitFor(text: string): Promise<void>;
  /** Its exit code, or the signal that ended it. */
  ended(): Promise<number | NodeJS.Signals | null>;
  quit(): Promise<number | NodeJS.Signals | null>;
}

export function startApplication(
  desktop: VirtualDesktop,
  args: string[] = [],
  env: NodeJS.ProcessEnv = {},
): Application {
  const child = spawn(process.execPath, [PROGRAM, ...args], {
    env: { ...desktop.env, ...env },
    stdio: ['ignore', 'pipe', 'pipe'],
  });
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
    async waitFor(text) {
      while (!log.includes(text)) {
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
