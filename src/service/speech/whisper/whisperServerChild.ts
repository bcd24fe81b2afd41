import { get } from 'node:http';
import { dirname } from 'node:path';
import { mayListen } from '../../core/processes/localPorts.ts';
import { ServerProcess, type ServerProcessNeeds } from '../../core/processes/serverProcess.ts';
import type { GpuBackend } from './whisperServerArgs.ts';

const NAMES = { server: 'whisper-server', pidFile: 'whisper', helper: 'whisper-server' };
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

/** One process of the whisper server. */
export class WhisperServerChild extends ServerProcess {
  readonly launch: ServerLaunch;
  #requests = 0;
  #healthTimer: NodeJS.Timeout | undefined;

  constructor(launch: ServerLaunch, needs: ServerProcessNeeds) {
    super(NAMES, { ...launch, cwd: dirname(launch.program) }, needs);
    this.launch = launch;
    this.process.on('close', () => this.stopHealthCheck());
  }

  /** Waits until it answers. Fails when it ends first, when time is up or when `assertWanted` throws. */
  waitUntilReady(timeoutMs: number, assertWanted: () => void): Promise<void> {
    const { port } = this.launch;
    // A stranger who answers there would be sent what the user says.
    const isReady = async () => (await isAnswering(port)) && (await mayListen(this.process.pid, port));
    return this.becomeReady(isReady, timeoutMs, assertWanted);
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
    this.logger.warn('whisper-server health check failed', undefined, 'whisper');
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

  override async stop(): Promise<void> {
    this.stopHealthCheck();
    await super.stop();
  }
}

/** Any HTTP answer counts, whatever its status. */
function isAnswering(port: number): Promise<boolean> {
  return new Promise((resolve) => {
    const request = get({ ...CLOSED_BY_CLIENT, host: SERVER_HOST, port, timeout: HEALTH_CHECK_TIMEOUT_MS });
    request.on('response', (response) => response.resume().socket.on('close', () => resolve(true)));
    request.on('timeout', () => request.destroy(new Error('timeout')));
    request.on('error', () => resolve(false));
  });
}
