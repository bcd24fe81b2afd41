import type { ChildProcess } from 'node:child_process';
import { get } from 'node:http';
import { dirname } from 'node:path';
import { delay } from '../../../shared/async/delay.ts';
import type { Logger } from '../../../shared/logger.ts';
import { launchChild } from '../processes/launchChild.ts';
import { gracefulStopProcess, killProcess } from '../processes/stopProcess.ts';
import type { GpuBackend } from './whisperServerArgs.ts';

const STARTUP_POLL_INTERVAL_MS = 100;
const HEALTH_CHECK_INTERVAL_MS = 5000;
const HEALTH_CHECK_TIMEOUT_MS = 2000;

export const SERVER_HOST = '127.0.0.1';
/**
 * Lets this side close each connection. Closed by the server, it would keep the server's port taken for a minute, and
 * a few restarts would use up the whole range.
 */
export const CLOSED_BY_CLIENT = { agent: false, headers: { Connection: 'keep-alive' } } as const;

export interface ServerLaunch {
  program: string;
  args: readonly string[];
  env: NodeJS.ProcessEnv;
  modelPath: string;
  port: number;
  backend: GpuBackend | null;
}

/** One server process from its launch to its end. What comes late from it never touches its successor. */
export class WhisperServerChild {
  readonly process: ChildProcess;
  readonly launch: ServerLaunch;
  /** True from its first answer until it ends or fails a health probe. */
  ready = false;
  closed = false;
  exitCode: number | null = null;
  /** What it printed as errors while it started. */
  startupOutput = '';
  readonly #logger: Logger;
  #starting = true;
  #requests = 0;
  #healthTimer: NodeJS.Timeout | undefined;

  constructor(launch: ServerLaunch, { logger, onClose }: { logger: Logger; onClose: () => void }) {
    this.launch = launch;
    this.#logger = logger;
    this.process = launchChild(launch.program, launch.args, {
      cwd: dirname(launch.program),
      env: launch.env,
      stdio: ['ignore', 'pipe', 'pipe'],
      detached: process.platform !== 'win32',
      endsWithService: true,
    });
    this.process.stdout?.on('data', (data) => this.#log('stdout', data));
    this.process.stderr?.on('data', (data) => {
      if (this.#starting) this.startupOutput += data;
      this.#log('stderr', data);
    });
    this.process.on('error', (error) => {
      logger.error('whisper-server process error', { error: error.message });
      this.ready = false;
    });
    this.process.on('close', (code) => {
      logger.debug('whisper-server process exited', { code }, 'whisper');
      this.exitCode = code;
      this.closed = true;
      this.ready = false;
      this.stopHealthCheck();
      onClose();
    });
  }

  /** Waits until it answers. Fails when it ends first, when time is up or when `assertWanted` throws. */
  async waitUntilReady(timeoutMs: number, assertWanted: () => void): Promise<void> {
    const startedAt = Date.now();
    try {
      while (Date.now() - startedAt < timeoutMs) {
        assertWanted();
        if (this.closed || this.process.killed) throw new Error(this.#deathMessage());
        if (await isAnswering(this.launch.port)) {
          this.ready = !this.closed;
          this.#logger.debug('whisper-server ready', { startupMs: Date.now() - startedAt }, 'whisper');
          return;
        }
        await delay(STARTUP_POLL_INTERVAL_MS);
      }
      throw new Error(`whisper-server failed to start within ${timeoutMs}ms`);
    } finally {
      this.#starting = false;
    }
  }

  startHealthCheck(): void {
    this.stopHealthCheck();
    // A busy server may answer late. Replaced for that, it would lose what it is decoding.
    const check = () => this.#requests === 0 && this.checkHealth();
    this.#healthTimer = setInterval(check, HEALTH_CHECK_INTERVAL_MS);
  }

  /** A server that fails a probe stays out of use: the next start replaces it. */
  async checkHealth(): Promise<void> {
    if (!this.ready || (await isAnswering(this.launch.port))) return;
    this.#logger.warn('whisper-server health check failed', undefined, 'whisper');
    this.ready = false;
  }

  stopHealthCheck(): void {
    clearInterval(this.#healthTimer);
  }

  /** Counts a request as long as it runs. */
  during<Answer>(request: Promise<Answer>): Promise<Answer> {
    this.#requests++;
    return request.finally(() => {
      this.#requests--;
    });
  }

  /** Ends when the process has closed, or once it has been killed by force. */
  async stop(): Promise<void> {
    this.ready = false;
    this.stopHealthCheck();
    await gracefulStopProcess(this.process, killProcess);
  }

  #deathMessage(): string {
    const details =
      this.startupOutput.trim().slice(0, 200) || (this.exitCode !== null && `exit code: ${this.exitCode}`);
    return `whisper-server process died during startup${details ? `: ${details}` : ''}`;
  }

  #log(stream: string, data: Buffer): void {
    const text = data.toString().trim();
    if (text) this.#logger.debug(`whisper-server ${stream}`, text, 'whisper');
  }
}

/** Any HTTP answer counts, whatever its status. */
export function isAnswering(port: number): Promise<boolean> {
  return new Promise((resolve) => {
    const request = get({ ...CLOSED_BY_CLIENT, host: SERVER_HOST, port, timeout: HEALTH_CHECK_TIMEOUT_MS });
    request.on('response', (response) => response.resume().socket.on('close', () => resolve(true)));
    request.on('timeout', () => request.destroy(new Error('timeout')));
    request.on('error', () => resolve(false));
  });
}
