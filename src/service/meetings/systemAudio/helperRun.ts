import type { ChildProcess } from 'node:child_process';
import { existsSync } from 'node:fs';
import { createInterface } from 'node:readline';
import { answerWithin } from '../../../shared/async/answerWithin.ts';
import { deferred } from '../../../shared/async/deferred.ts';
import { attempt } from '../../../shared/attempt.ts';
import type { Logger } from '../../../shared/logger.ts';
import type { Platform } from '../../../shared/platform.ts';
import { type ApplicationFolders, applicationFolders } from '../../core/processes/applicationFolders.ts';
import { becomesExecutable, helperPlaces } from '../../core/processes/binaryResolver.ts';
import { launchChild } from '../../core/processes/launchChild.ts';
import { killProcess } from '../../core/processes/stopProcess.ts';

/** One line of a helper's error output. */
export interface StatusLine {
  type?: string;
  code?: string;
  message?: string;
  status?: unknown;
  operation?: unknown;
}

/** How one helper program differs from the others. */
export interface HelperDialect {
  /** Opens its lines in the log. */
  tag: string;
  startTimeoutMs: number;
  stopTimeoutMs: number;
  /** What asks it to end. */
  endsBy: 'signal' | 'end-of-input';
  timedOut: string;
  /** For an error line without a message. */
  failed: string;
  exitedBeforeStart(how: string): string;
  /** Null where this end is no news. */
  exitedUnexpectedly(exit: { how: string; code: number | null; afterError: boolean }): string | null;
}

export interface HelperListener {
  onData?(bytes: Buffer): void;
  onWarning?(warning: StatusLine): void;
  /** Only after it has started. */
  onError?(error: Error): void;
}

export interface HelperNeeds {
  platform: Platform;
  logger: Logger;
  folders?: ApplicationFolders;
}

const describeExit = (code: number | null, signal: string | null): string =>
  `(code ${code}, signal ${signal})`;

export const findHelper = (name: string, { folders = applicationFolders() }: HelperNeeds): string | null =>
  helperPlaces(name, folders).find((path) => existsSync(path)) ?? null;

/** Where it cannot get the right to run, the launch says so. */
export function makeExecutable(path: string): string {
  becomesExecutable(path);
  return path;
}

/** One run of a helper that streams data on its output and says how it fares in JSON lines on its error output. */
export class HelperRun {
  readonly child: ChildProcess;
  readonly #listener: HelperListener;
  readonly #dialect: HelperDialect;
  readonly #logger: Logger;
  readonly #start = deferred<void>();
  readonly #end = deferred<void>();
  readonly #startTimer: NodeJS.Timeout;
  #phase: 'starting' | 'running' | 'stopping' | 'ended' = 'starting';
  #hasReportedError = false;
  #bytesWritten = 0;

  constructor(launch: {
    program: string;
    args: readonly string[];
    dialect: HelperDialect;
    listener: HelperListener;
    logger: Logger;
  }) {
    ({ listener: this.#listener, dialect: this.#dialect, logger: this.#logger } = launch);
    const { endsBy, startTimeoutMs, timedOut } = launch.dialect;
    this.child = launchChild(launch.program, launch.args, {
      stdio: [endsBy === 'end-of-input' ? 'pipe' : 'ignore', 'pipe', 'pipe'],
      endsWithService: true,
    });
    this.#startTimer = setTimeout(() => this.#failStart(new Error(timedOut)), startTimeoutMs);
    // It may close its input between two writes.
    this.child.stdin?.on('error', () => undefined);
    this.child.stdout?.on('data', (bytes: Buffer) => {
      this.#bytesWritten += bytes.byteLength;
      if (this.#phase !== 'ended') this.#listener.onData?.(bytes);
    });
    if (this.child.stderr) createInterface(this.child.stderr).on('line', (line) => this.#read(line.trim()));
    this.child.on('error', (error) => this.#ended(error, error.message));
    this.child.on('close', (code, signal) => {
      const how = describeExit(code, signal);
      const news = this.#dialect.exitedUnexpectedly({ how, code, afterError: this.#hasReportedError });
      this.#ended(new Error(this.#dialect.exitedBeforeStart(how)), news);
    });
  }

  /** Fails, and ends the helper, unless it reports its start in time. */
  get started(): Promise<void> {
    return this.#start.promise;
  }

  get isAlive(): boolean {
    return this.#phase === 'starting' || this.#phase === 'running';
  }

  /** What it still writes until it has ended is handed on. */
  async stop(): Promise<void> {
    if (this.isAlive) {
      this.#phase = 'stopping';
      clearTimeout(this.#startTimer);
      if (this.#dialect.endsBy === 'signal') killProcess(this.child);
      else this.child.stdin?.end();
    }
    if (await this.#endsInTime()) return;
    killProcess(this.child, 'SIGKILL');
    // What it started itself can hold its output open.
    this.child.stdout?.destroy();
    this.child.stderr?.destroy();
    await this.#end.promise;
  }

  /** On a busy machine it can be behind. It has not hung while it still makes something of what it was given. */
  async #endsInTime(): Promise<boolean> {
    for (;;) {
      const [unread, written] = [this.child.stdin?.writableLength, this.#bytesWritten];
      if ((await answerWithin(this.#end.promise, this.#dialect.stopTimeoutMs, 'late')) !== 'late')
        return true;
      if (!unread || this.#bytesWritten === written) return false;
    }
  }

  #read(text: string): void {
    if (!text || !this.isAlive) return;
    const line = attempt<StatusLine | null>(() => JSON.parse(text), null);
    if (!line) this.#logger.warn(`[${this.#dialect.tag}] Non-JSON stderr output`, { line: text }, 'meeting');
    else if (line.type === 'warning') this.#listener.onWarning?.(line);
    else if (line.type === 'error') this.#readError(line);
    else if (line.type === 'start') {
      this.#phase = 'running';
      clearTimeout(this.#startTimer);
      this.#start.resolve();
    }
  }

  #readError({ message, code, status, operation }: StatusLine): void {
    const error = Object.assign(new Error(message || this.#dialect.failed), { code, status, operation });
    this.#hasReportedError = true;
    if (this.#phase === 'starting') this.#failStart(error);
    else this.#listener.onError?.(error);
  }

  #failStart(error: Error): void {
    this.#start.reject(error);
    void this.stop();
  }

  #ended(failedStart: Error, news: string | null): void {
    const wasRunning = this.#phase === 'running';
    this.#phase = 'ended';
    clearTimeout(this.#startTimer);
    this.#start.reject(failedStart);
    this.#end.resolve();
    if (wasRunning && news) this.#listener.onError?.(new Error(news));
  }
}
