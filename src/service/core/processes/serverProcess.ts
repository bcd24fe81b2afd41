import type { ChildProcess } from 'node:child_process';
import { delay } from '../../../shared/async/delay.ts';
import type { Logger } from '../../../shared/logger.ts';
import { launchChild } from './launchChild.ts';
import type { SidecarPidFiles } from './sidecarPidFiles.ts';
import { gracefulStopProcess } from './stopProcess.ts';

const STARTUP_POLL_INTERVAL_MS = 100;
/** Characters. One that repeats its trouble without end must not fill the memory. */
const STARTUP_OUTPUT_LIMIT = 1 << 20;

interface ServerNames {
  /** As messages call it. */
  server: string;
  /** Its note for the next start, and its scope in the log. */
  pidFile: string;
  /** In reports of a helper that died. */
  helper: string;
}

export interface ServerProcessNeeds {
  logger: Logger;
  pidFiles: SidecarPidFiles;
  /** Settles when no server of an earlier run is left, whose note a new one would overwrite. */
  leftoversGone?: Promise<unknown>;
  /** Reports a helper that dies on its own. */
  watchHelperProcess?(child: ChildProcess, name: string): unknown;
}

interface Launch {
  program: string;
  args: readonly string[];
  cwd: string;
  env?: NodeJS.ProcessEnv;
}

/** One local server from its launch to its end. What comes late from it never touches its successor. */
export class ServerProcess {
  readonly process: ChildProcess;
  /** True from its first sign of readiness until it ends. */
  ready = false;
  closed = false;
  exitCode: number | null = null;
  /** What it printed as errors while it started; of a great deal, the beginning. */
  startupOutput = '';
  protected readonly logger: Logger;
  readonly #name: string;
  readonly #scope: string;
  #starting = true;
  #healthTimer: NodeJS.Timeout | undefined;

  constructor(
    { server: name, pidFile, helper }: ServerNames,
    { program, args, cwd, env = {} }: Launch,
    { logger, pidFiles, watchHelperProcess }: ServerProcessNeeds,
  ) {
    this.#name = name;
    this.#scope = pidFile;
    this.logger = logger;
    this.process = launchChild(program, args, {
      cwd,
      env,
      stdio: ['ignore', 'pipe', 'pipe'],
      detached: process.platform !== 'win32',
      endsWithService: true,
    });
    this.process.stdout?.on('data', (data) => this.#log('stdout', data));
    this.process.stderr?.on('data', (data) => {
      if (this.#starting && this.startupOutput.length < STARTUP_OUTPUT_LIMIT) this.startupOutput += data;
      this.#log('stderr', data);
    });
    this.process.on('error', (error) => {
      logger.error(`${name} process error`, { error: error.message });
      this.ready = false;
    });
    this.process.on('close', (code) => {
      logger.debug(`${name} process exited`, { code }, pidFile);
      clearInterval(this.#healthTimer);
      this.exitCode = code;
      this.closed = true;
      this.ready = false;
      pidFiles.clear(pidFile, this.process.pid);
    });
    pidFiles.write(pidFile, this.process.pid);
    watchHelperProcess?.(this.process, helper);
  }

  /** Waits until `isReady` says so. Fails when it ends first, when time is up or when `assertWanted` throws. */
  async becomeReady(
    isReady: () => boolean | Promise<boolean>,
    timeoutMs: number,
    assertWanted: () => void,
  ): Promise<void> {
    const startedAt = performance.now();
    try {
      while (performance.now() - startedAt < timeoutMs) {
        assertWanted();
        if (this.closed || this.process.killed) throw this.deathError();
        if (await isReady()) {
          this.ready = !this.closed;
          const startupMs = Math.round(performance.now() - startedAt);
          this.logger.debug(`${this.#name} ready`, { startupMs }, this.#scope);
          return;
        }
        await delay(STARTUP_POLL_INTERVAL_MS);
      }
      throw new Error(`${this.#name} failed to start within ${timeoutMs}ms`);
    } finally {
      this.#starting = false;
    }
  }

  /** Probes it until it ends or is stopped. `onFailure` hears how many probes in a row have failed. */
  watchHealth(
    intervalMs: number,
    isHealthy: () => Promise<boolean>,
    onFailure: (failures: number) => void,
  ): void {
    let failures = 0;
    clearInterval(this.#healthTimer);
    if (this.closed) return;
    this.#healthTimer = setInterval(async () => {
      if (await isHealthy()) failures = 0;
      else if (!this.closed) onFailure(++failures);
    }, intervalMs);
  }

  /** Ends when the process has closed, or once it has been killed by force. */
  async stop(): Promise<void> {
    clearInterval(this.#healthTimer);
    this.ready = false;
    this.logger.debug(`Stopping ${this.#name}`, { pid: this.process.pid }, this.#scope);
    await gracefulStopProcess(this.process);
  }

  /** Why it ended before it was of use. */
  deathError(): Error {
    const details =
      this.startupOutput.trim().slice(-200) || (this.exitCode !== null && `exit code: ${this.exitCode}`);
    return new Error(`${this.#name} process died during startup${details ? `: ${details}` : ''}`);
  }

  #log(stream: string, data: Buffer): void {
    const text = data.toString().trim();
    if (text) this.logger.debug(`${this.#name} ${stream}`, text, this.#scope);
  }
}
