import { dirname } from 'node:path';
import { probeLocalServer } from '../../core/processes/askLocalServer.ts';
import { askOwnServer } from '../../core/processes/ownServer.ts';
import { ServerProcess, type ServerProcessNeeds } from '../../core/processes/serverProcess.ts';
import { killProcessGroup } from '../../core/processes/stopProcess.ts';
import { postInference, silenceForm } from './whisperInference.ts';
import type { GpuBackend } from './whisperServerArgs.ts';

const NAMES = { server: 'whisper-server', pidFile: 'whisper', helper: 'whisper-server' };
const HEALTH_CHECK_INTERVAL_MS = 5000;
/** A server that decodes may answer late once. Replaced for that, it would lose its work. */
const FAILURES_WHILE_BUSY = 3;

export interface ServerLaunch {
  program: string;
  args: readonly string[];
  env: NodeJS.ProcessEnv;
  modelPath: string;
  port: number;
  /** Requests begin with it. Nobody else knows it. */
  requestPath: string;
  /** It has the model that tells speech from silence. */
  skipsSilence: boolean;
  /** It tells when each word was said, to who asks for that. */
  timesWords: boolean;
  backend: GpuBackend | null;
}

/** One process of the whisper server. */
export class WhisperServerChild extends ServerProcess {
  readonly launch: ServerLaunch;
  /** It was killed because it stopped answering while a request waited. */
  frozen = false;
  readonly #warmUp = new AbortController();
  #requests = 0;

  constructor(launch: ServerLaunch, needs: ServerProcessNeeds) {
    super(NAMES, { ...launch, cwd: dirname(launch.program) }, needs);
    this.launch = launch;
  }

  /** Waits until it answers. Fails when it ends first, when time is up or when `assertWanted` throws. */
  waitUntilReady(timeoutMs: number, assertWanted: () => void): Promise<void> {
    const { port } = this.launch;
    const isReady = async () => (await askOwnServer(this.process.pid, port)) !== null;
    return this.becomeReady(isReady, timeoutMs, assertWanted);
  }

  startHealthCheck(intervalMs = HEALTH_CHECK_INTERVAL_MS): void {
    this.watchHealth(
      intervalMs,
      () => isAnswering(this.launch.port),
      (failures) => {
        if (this.#requests > 0 && failures < FAILURES_WHILE_BUSY) return;
        this.#takeOutOfUse();
        if (this.#requests === 0) return;
        this.frozen = true;
        killProcessGroup(this.process, 'SIGKILL');
      },
    );
  }

  async checkHealth(): Promise<void> {
    if (this.ready && !(await isAnswering(this.launch.port))) this.#takeOutOfUse();
  }

  /** The first sound after a start takes twice its time, so that is silence. Whoever speaks meanwhile ends it. */
  warmUp(): void {
    postInference(this.launch, silenceForm(), this.#warmUp.signal).catch(() => undefined);
  }

  /** Counts a request as long as it runs. */
  during<Answer>(request: Promise<Answer>): Promise<Answer> {
    this.#warmUp.abort();
    this.#requests++;
    return request.finally(() => {
      this.#requests--;
    });
  }

  /** The next start replaces it. */
  #takeOutOfUse(): void {
    if (this.ready) this.logger.warn('whisper-server health check failed', undefined, 'whisper');
    this.ready = false;
  }
}

/** Any HTTP answer counts, whatever its status. */
const isAnswering = async (port: number) => (await probeLocalServer(port, '/')) !== null;
