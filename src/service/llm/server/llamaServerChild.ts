import { probeLocalServer } from '../../core/processes/askLocalServer.ts';
import { askOwnServer } from '../../core/processes/ownServer.ts';
import { getSafeTempDir } from '../../core/processes/safeTempDir.ts';
import { ServerProcess, type ServerProcessNeeds } from '../../core/processes/serverProcess.ts';
import { killProcessGroup } from '../../core/processes/stopProcess.ts';
import { argumentsOf, environmentOf, type Rung, type ServerWish } from './startLadder.ts';

const NAMES = { server: 'llama-server', pidFile: 'llama', helper: 'llama-server' };
const HEALTH = '/health';
const HEALTH_CHECK_FAILURE_THRESHOLD = 3;
const OUT_OF_MEMORY =
  ' — the process was killed by the OS, likely due to insufficient memory. Try a smaller/more quantized model, or reduce the context size.';

/** One process of the language-model server. */
export class LlamaServerChild extends ServerProcess {
  /** What was asked for, and what of it this process was started with. */
  readonly wish: ServerWish;
  readonly rung: Rung;
  readonly port: number;
  /** Every request needs it. Web pages and other accounts reach the port too. */
  readonly key: string;

  constructor(wish: ServerWish, rung: Rung, port: number, needs: ServerProcessNeeds) {
    const key = crypto.randomUUID();
    // Command lines can be read by other accounts.
    const env = { ...environmentOf(rung.program, process.env, process.platform), LLAMA_API_KEY: key };
    super(NAMES, { program: rung.program, args: argumentsOf(rung, port), cwd: getSafeTempDir(), env }, needs);
    this.wish = wish;
    this.rung = rung;
    this.port = port;
    this.key = key;
  }

  waitUntilReady(timeoutMs: number, assertWanted: () => void): Promise<void> {
    const isReady = async () => (await askOwnServer(this.process.pid, this.port, HEALTH)) === 200;
    return this.becomeReady(isReady, timeoutMs, assertWanted);
  }

  /** A server that fails too often is killed: whoever waits for it would wait for minutes. The next start replaces it. */
  startHealthCheck(intervalMs: number): void {
    this.watchHealth(
      intervalMs,
      () => this.#isHealthy(),
      (consecutiveFailures) => {
        if (consecutiveFailures < HEALTH_CHECK_FAILURE_THRESHOLD) return;
        this.logger.warn('llama-server health check failed', { consecutiveFailures });
        this.ready = false;
        killProcessGroup(this.process, 'SIGKILL');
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
    return (await probeLocalServer(this.port, HEALTH)) === 200;
  }
}
