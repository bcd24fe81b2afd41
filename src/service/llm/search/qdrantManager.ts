import { randomBytes } from 'node:crypto';
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { messageOf } from '../../../shared/messageOf.ts';
import { makePrivateFolder } from '../../core/files/privateFolder.ts';
import { probeLocalServer, SERVER_HOST } from '../../core/processes/askLocalServer.ts';
import { platformToken, programName, resolveBinaryPath } from '../../core/processes/helperPrograms.ts';
import { askOwnServer } from '../../core/processes/ownServer.ts';
import { findAvailablePort } from '../../core/processes/ports.ts';
import { ServerProcess, type ServerProcessNeeds } from '../../core/processes/serverProcess.ts';
import { type AssertWanted, SharedServer } from '../../core/processes/sharedServer.ts';
import { waitForClose } from '../../core/processes/stopProcess.ts';
import { inHomeCache } from './homeCache.ts';

const NAMES = { server: 'qdrant', pidFile: 'qdrant', helper: 'qdrant' };
const PORT_RANGE = [6333, 6350] as const;
const STARTUP_TIMEOUT_MS = 30_000;
const HEALTH_CHECK_INTERVAL_MS = 5000;
const HEALTH_FAILURES_BEFORE_RESTART = 8;
const MAX_RESTARTS_PER_SESSION = 3;
const RESTART_EXIT_WAIT_MS = 2000;
const IDLE_MS = 120_000;

export type VectorServerAddress = Pick<QdrantChild, 'port' | 'secret'>;

export interface QdrantNeeds extends ServerProcessNeeds {
  vectorPortRange?: readonly [first: number, last: number];
  healthIntervalMs?: number;
  vectorIdleMs?: number;
}

/** A real one that the user has put in place goes before ours, which every build writes anew. */
const findProgram = () =>
  resolveBinaryPath(['qdrant', `qdrant-${platformToken()}`].map((name) => programName(name)));

const configurationOf = (folder: string, port: number) => `storage:
  storage_path: ${join(folder, 'storage')}
service:
  host: ${SERVER_HOST}
  http_port: ${port}
  grpc_port: ${port + 1}
log_level: warn
telemetry_disabled: true
`;

class QdrantChild extends ServerProcess {
  readonly port: number;
  /** Without it the server answers nobody: other accounts and web pages reach its port too. */
  readonly secret: string;
  #lastErrorLine = '';

  constructor(program: string, configuration: string, cwd: string, port: number, needs: ServerProcessNeeds) {
    const secret = randomBytes(32).toString('hex');
    const env = { QDRANT__SERVICE__API_KEY: secret };
    super(NAMES, { program, args: ['--config-path', configuration], cwd, env }, needs);
    this.port = port;
    this.secret = secret;
    this.process.stdout?.on('data', (data) => {
      const lines = String(data).split('\n');
      this.#lastErrorLine = lines.findLast((line) => line.includes(' ERROR ')) ?? this.#lastErrorLine;
    });
  }

  /** Whatever the status. */
  readonly isAnswering = async () => (await probeLocalServer(this.port, '/healthz')) !== null;

  override deathError(): Error {
    const code = this.exitCode === null ? '' : `exit code: ${this.exitCode}`;
    const details = (this.#lastErrorLine || this.startupOutput.trim() || code).slice(0, 400);
    return new Error(`qdrant process died during startup${details && `: ${details}`}`);
  }
}

/**
 * Runs the vector database while somebody uses it, and replaces it when it hangs or dies: three times at most.
 */
export class QdrantManager {
  readonly #needs: QdrantNeeds;
  readonly #shared: SharedServer<QdrantChild>;
  #launches = 0;
  #isOver = false;
  #idleTimer: NodeJS.Timeout | undefined;

  constructor(needs: QdrantNeeds) {
    this.#needs = needs;
    this.#shared = new SharedServer(NAMES.server, needs.leftoversGone);
  }

  /** It runs, or may be started. */
  isAvailable(): boolean {
    if (this.#isOver) return false;
    return (
      !!this.#shared.current?.ready || !!this.#shared.starting || (this.#mayLaunch && findProgram() !== null)
    );
  }

  /** Answers where a server that is ready listens, and what it wants to hear. */
  async connect(): Promise<VectorServerAddress> {
    if (!this.#shared.current?.ready) await this.#shared.ensure((assertWanted) => this.#start(assertWanted));
    if (!this.#shared.current) throw new Error('qdrant is not running');
    clearTimeout(this.#idleTimer);
    this.#idleTimer = setTimeout(() => this.#endIdle(), this.#needs.vectorIdleMs ?? IDLE_MS).unref();
    return this.#shared.current;
  }

  /** For good, also against a start that is under way. */
  stop(): Promise<void> {
    this.#isOver = true;
    clearTimeout(this.#idleTimer);
    return this.#shared.shutDown();
  }

  /** Its next start is no repair. */
  #endIdle(): void {
    if (!this.#shared.current?.ready) return;
    this.#launches--;
    void this.#shared.end();
  }

  get #mayLaunch(): boolean {
    return this.#launches <= MAX_RESTARTS_PER_SESSION;
  }

  async #start(assertWanted: AssertWanted): Promise<void> {
    const { logger, vectorPortRange = PORT_RANGE } = this.#needs;
    const program = findProgram();
    if (!program) throw new Error('qdrant binary not found');
    await this.#endPredecessor();
    if (!this.#mayLaunch) throw new Error('qdrant was restarted too often');
    const port = await findAvailablePort(...vectorPortRange);
    const folder = inHomeCache(process.env.NODE_ENV === 'development' ? 'qdrant-data-dev' : 'qdrant-data');
    const configuration = join(folder, 'config.yaml');
    assertWanted();
    await makePrivateFolder(folder);
    await writeFile(configuration, configurationOf(folder, port));
    assertWanted();
    this.#launches++;
    const server = new QdrantChild(program, configuration, folder, port, this.#needs);
    this.#shared.current = server;
    try {
      const isReady = async () => (await askOwnServer(server.process.pid, port, '/healthz')) !== null;
      await server.becomeReady(isReady, STARTUP_TIMEOUT_MS, assertWanted);
    } catch (failure) {
      logger.debug('Qdrant startup error (non-fatal)', { error: messageOf(failure) });
      await this.#shared.end();
      throw failure;
    }
    this.#watch(server);
    logger.info('qdrant started successfully', { port });
  }

  /** Two servers must never share the storage. The one that survives keeps its note for the next start. */
  async #endPredecessor(): Promise<void> {
    const predecessor = this.#shared.current?.process;
    await this.#shared.end();
    if (!predecessor || (await waitForClose(predecessor, RESTART_EXIT_WAIT_MS))) return;
    this.#isOver = true;
    this.#needs.logger.error('qdrant survived SIGKILL, not restarting', { pid: predecessor.pid });
    throw new Error('qdrant survived SIGKILL');
  }

  #watch(server: QdrantChild): void {
    const { logger, healthIntervalMs = HEALTH_CHECK_INTERVAL_MS } = this.#needs;
    server.watchHealth(healthIntervalMs, server.isAnswering, (failures) => {
      logger.warn('qdrant health check failed', { failures });
      if (failures !== HEALTH_FAILURES_BEFORE_RESTART) return;
      logger.warn(
        this.#mayLaunch
          ? 'qdrant unresponsive, restarting'
          : 'qdrant still unhealthy after max restarts, leaving it stopped (note search falls back to FTS5 keywords)',
        { attempt: this.#launches, limit: MAX_RESTARTS_PER_SESSION },
      );
      // The next use starts another.
      void server.stop();
    });
  }
}
