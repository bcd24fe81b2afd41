import { probeLocalServer } from '../../core/processes/askLocalServer.ts';
import { mayListen } from '../../core/processes/ports.ts';
import { getSafeTempDir } from '../../core/processes/safeTempDir.ts';
import { ServerProcess, type ServerProcessNeeds } from '../../core/processes/serverProcess.ts';
import { argumentsOf, environmentOf, type Rung, type ServerWish } from './startLadder.ts';

const NAMES = { server: 'llama-server', pidFile: 'llama', helper: 'llama-server' };
const HEALTH_CHECK_FAILURE_THRESHOLD = 3;
const OUT_OF_MEMORY =
  ' — the process was killed by the OS, likely due to insufficient memory. Try a smaller/more quantized model, or reduce the context size.';

/** One process of the language-model server. */
export class LlamaServerChild extends ServerProcess {
  /** What was asked for, and what of it this process was started with. */
  readonly wish: ServerWish;
  readonly rung: Rung;
  readonly port: number;

  constructor(wish: ServerWish, rung: Rung, port: number, needs: ServerProcessNeeds) {
    const env = environmentOf(rung.program, process.env, process.platform);
    super(NAMES, { program: rung.program, args: argumentsOf(rung, port), cwd: getSafeTempDir(), env }, needs);
    this.wish = wish;
    this.rung = rung;
    this.port = port;
  }

  waitUntilReady(timeoutMs: number, assertWanted: () => void): Promise<void> {
    // A stranger who answers there would be sent what the user says.
    const isReady = async () => (await this.#isHealthy()) && (await mayListen(this.process.pid, this.port));
    return this.becomeReady(isReady, timeoutMs, assertWanted);
  }

  /** A server that failed too often stays out of use: the next start replaces it. */
  startHealthCheck(intervalMs: number): void {
    this.watchHealth(
      intervalMs,
      () => this.#isHealthy(),
      (consecutiveFailures) => {
        if (consecutiveFailures < HEALTH_CHECK_FAILURE_THRESHOLD) return;
        this.logger.warn('llama-server health check failed', { consecutiveFailures });
        this.ready = false;
      },
    );
  }

  override deathError(): Error {
    const { signalCode } = this.process;
    const byCode = this.exitCode === null ? '' : ` (exit code: ${this.exitCode})`;
    const output = this.startupOutput.trim().slice(-800);
    return new Error(
      [
        'llama-server process died during startup',
        signalCode ? ` (signal: ${signalCode})` : byCode,
        signalCode === 'SIGKILL' ? OUT_OF_MEMORY : '',
        output && `\nProcess output: ${output}`,
      ].join(''),
    );
  }

  async #isHealthy(): Promise<boolean> {
    return (await probeLocalServer(this.port, '/health')) === 200;
  }
}
