import { existsSync } from 'node:fs';
import { basename } from 'node:path';
import type { LlamaServerStatus } from '../../../shared/bridge/reasoningRecords.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import { findAvailablePort } from '../../core/processes/ports.ts';
import type { ServerProcessNeeds } from '../../core/processes/serverProcess.ts';
import { type AssertWanted, SharedServer } from '../../core/processes/sharedServer.ts';
import { isServerBeingBuilt, type LlamaPrograms } from './llamaPrograms.ts';
import { askCompletion, askContextSize, askPromptTokens, type Chat } from './llamaRequests.ts';
import { LlamaServerChild } from './llamaServerChild.ts';
import { RUNG_ATTEMPTS, type ServerWish, startLadder } from './startLadder.ts';

/** Clear of the command line's ports. */
const PORT_RANGE_START = 8221;
const PORT_RANGE_END = 8240;
const STARTUP_TIMEOUT_MS = 120_000;
const HEALTH_CHECK_INTERVAL_MS = 5000;
const IDLE_TIMEOUT_MS = 300_000;

interface Times {
  startupMs: number;
  healthIntervalMs: number;
  idleMs: number;
}

export interface LlamaServerNeeds extends ServerProcessNeeds {
  findPrograms(): LlamaPrograms;
  portRange?: readonly [first: number, last: number];
  times?: Partial<Times>;
}

/** Runs at most one language-model server, on the best hardware that takes it, until it has been idle for a while. */
export class LlamaServerManager {
  readonly #needs: LlamaServerNeeds;
  readonly #times: Times;
  readonly #shared: SharedServer<LlamaServerChild>;
  #users = 0;
  #idleTimer: NodeJS.Timeout | undefined;

  constructor(needs: LlamaServerNeeds) {
    this.#needs = needs;
    this.#times = {
      startupMs: STARTUP_TIMEOUT_MS,
      healthIntervalMs: HEALTH_CHECK_INTERVAL_MS,
      idleMs: IDLE_TIMEOUT_MS,
      ...needs.times,
    };
    this.#shared = new SharedServer('llama-server', needs.leftoversGone);
  }

  /** The server while it is ready. */
  get running(): LlamaServerChild | null {
    const { current } = this.#shared;
    return current?.ready ? current : null;
  }

  /** Something is being started, or somebody works with it. */
  get isBusy(): boolean {
    return this.#users > 0;
  }

  isAvailable(): boolean {
    return Object.values(this.#needs.findPrograms()).some(Boolean);
  }

  /** A server that has this model with a window at least as large stays. Starts of other wishes wait for their turn. */
  start(wish: ServerWish): Promise<void> {
    const start = async (assertWanted: AssertWanted) => {
      if (!this.#serves(wish)) await this.#replaceServer(wish, assertWanted);
    };
    return this.whileInUse(() => this.#shared.use(wish, start, async () => undefined));
  }

  /** Keeps the idle stop away until the work has ended. */
  async whileInUse<Result>(work: () => Promise<Result>): Promise<Result> {
    this.#users++;
    clearTimeout(this.#idleTimer);
    try {
      return await work();
    } finally {
      if (--this.#users === 0 && this.#shared.current) {
        this.#idleTimer = setTimeout(() => this.#stopIdleServer(), this.#times.idleMs).unref();
      }
    }
  }

  /** Ends the server, whatever it is doing, and a start that is under way. Never fails. */
  stop(): Promise<void> {
    clearTimeout(this.#idleTimer);
    return this.#shared.stop();
  }

  /** Ends the server for good. */
  shutDown(): Promise<void> {
    return this.#shared.shutDown();
  }

  getStatus(): LlamaServerStatus {
    const { port = null, rung } = this.#shared.current ?? {};
    const available = this.isAvailable();
    const backend = rung?.backend ?? null;
    return {
      available,
      ...(!available && isServerBeingBuilt() && { preparing: true }),
      running: this.running !== null,
      port,
      modelPath: rung?.modelPath ?? null,
      modelName: rung ? basename(rung.modelPath, '.gguf') : null,
      backend,
      gpuAccelerated: backend === 'vulkan' || backend === 'metal',
    };
  }

  /** The window that the server says it has; a model's own limit may have made it smaller than was asked for. */
  async usableContextSize(): Promise<number | null> {
    return this.running && askContextSize(this.running);
  }

  async countPromptTokens(chat: Chat): Promise<number | null> {
    return this.running && askPromptTokens(this.running, chat);
  }

  async inference(chat: Chat): Promise<string> {
    const { running } = this;
    if (!running) throw new Error('llama-server is not running');
    return this.whileInUse(() => askCompletion(running, chat));
  }

  #serves({ modelPath, draftModelPath, contextSize }: ServerWish): boolean {
    const { running } = this;
    return (
      running?.wish.modelPath === modelPath &&
      running.wish.draftModelPath === draftModelPath &&
      running.rung.contextSize >= contextSize
    );
  }

  async #replaceServer(wish: ServerWish, assertWanted: AssertWanted): Promise<void> {
    const { logger, findPrograms, portRange = [PORT_RANGE_START, PORT_RANGE_END] } = this.#needs;
    await this.#shared.end();
    const rungs = startLadder(findPrograms(), wish);
    if (rungs.length === 0) throw new Error('llama-server binary not found');
    if (!existsSync(wish.modelPath)) throw new Error(`Model file not found: ${wish.modelPath}`);
    for (const [index, rung] of rungs.entries()) {
      const port = await findAvailablePort(...portRange);
      // A stop may have come before there was a child to end.
      assertWanted();
      logger.debug(RUNG_ATTEMPTS[rung.name], { port });
      const server = new LlamaServerChild(wish, rung, port, this.#needs);
      this.#shared.current = server;
      try {
        await server.waitUntilReady(this.#times.startupMs, assertWanted);
        return this.#putToUse(server);
      } catch (failure) {
        await this.#shared.end();
        assertWanted();
        const next = rungs[index + 1];
        if (!next) throw failure;
        logger.warn(`${rung.name} backend failed, falling back to ${next.name}`, {
          error: messageOf(failure),
        });
      }
    }
  }

  #putToUse(server: LlamaServerChild): void {
    const { modelPath, backend, draftModelPath } = server.rung;
    server.startHealthCheck(this.#times.healthIntervalMs);
    const facts = { port: server.port, model: basename(modelPath), backend, mtp: draftModelPath !== null };
    this.#needs.logger.info('llama-server started successfully', facts);
  }

  #stopIdleServer(): void {
    const { current } = this.#shared;
    if (!current) return;
    const facts = { timeoutMs: this.#times.idleMs, model: basename(current.rung.modelPath) };
    this.#needs.logger.info('llama-server idle timeout reached, stopping to free VRAM', facts);
    void this.stop();
  }
}
