import type { ModelDefinition } from '../../../shared/config/modelRegistry/modelEntries.ts';
import type { Logger } from '../../../shared/logger.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import { estimateTokens } from '../../../shared/reasoning/estimateTokens.ts';
import { StartInterruptedError } from '../../core/processes/sharedServer.ts';
import { ModelError, notStartedError } from '../modelError.ts';
import {
  BASELINE_CONTEXT_SIZE,
  type ContextCeiling,
  resolveContextSize,
} from '../models/llamaContextPolicy.ts';
import type { Chat } from '../server/llamaRequests.ts';
import type { LlamaServerManager } from '../server/llamaServer.ts';
import type { ServerWish } from '../server/startLadder.ts';

/** Slack on top of the answer's allowance. */
const CONTEXT_RESERVE_TOKENS = 512;
/** The prompt is counted exactly only where an estimate that is wrong by this factor would not fit. */
const PREFLIGHT_MEASURE_FACTOR = 2;
const MIN_OUTPUT_TOKENS = 512;

export interface Fitting {
  model: ModelDefinition;
  wish: ServerWish;
  chat: Chat;
  /** The least window that the caller asks for. */
  contextSize: number | undefined;
  /** Reads the model's file, which a short request never needs. */
  findCeiling(): ContextCeiling;
  /** Runs a restart while the server answers nobody else. */
  alone(restart: () => Promise<void>): Promise<void>;
  server: LlamaServerManager;
  logger: Logger;
}

/** Has the server run with a window that holds one request, as far as this machine allows. */
export class WindowFitting {
  readonly #fitting: Fitting;
  readonly #floor: number;
  readonly #reserve: number;
  readonly #estimate: number;
  #ceiling: ContextCeiling | undefined;
  /** Loading a model takes long, so a window that the machine refused is not tried twice. */
  #smallestRefused = Number.POSITIVE_INFINITY;

  constructor(fitting: Fitting) {
    const { chat, contextSize = 0 } = fitting;
    this.#fitting = fitting;
    this.#floor = Math.max(BASELINE_CONTEXT_SIZE, contextSize);
    this.#reserve = chat.maxTokens + CONTEXT_RESERVE_TOKENS;
    this.#estimate = chat.messages.reduce((sum, { content }) => sum + estimateTokens(content), 0);
  }

  /** Answers how many tokens the reply may have. */
  async fit(): Promise<number> {
    const guess = this.#estimate + this.#reserve;
    const target =
      Math.max(this.#floor, guess) > BASELINE_CONTEXT_SIZE ? this.#windowFor(guess) : this.#floor;
    if (target > this.#window) await this.#growTo(target);
    return guess * PREFLIGHT_MEASURE_FACTOR <= this.#window
      ? this.#fitting.chat.maxTokens
      : this.#fitExactly();
  }

  /** 0 unless the server is ready with this model. */
  get #window(): number {
    const { server, wish } = this.#fitting;
    const rung = server.running?.rung;
    return rung?.modelPath === wish.modelPath ? rung.contextSize : 0;
  }

  #windowFor(needed: number): number {
    this.#ceiling ??= this.#fitting.findCeiling();
    return resolveContextSize({ needed, floor: this.#floor, ceiling: this.#ceiling.ceiling });
  }

  async #fitExactly(): Promise<number> {
    const { server, chat, model, logger } = this.#fitting;
    const usableWindow = async () => (await server.usableContextSize()) ?? this.#window;
    let usable = await usableWindow();
    const count = await server.countPromptTokens(chat);
    if (count === null) {
      const facts = { model: model.id, estimate: this.#estimate };
      logger.warn('Could not measure prompt tokens; proceeding on the estimate', facts);
      return chat.maxTokens;
    }
    const needed = count + this.#reserve;
    if (needed > usable && this.#windowFor(needed) > usable) {
      await this.#growTo(this.#windowFor(needed));
      usable = await usableWindow();
    }
    return needed <= usable ? chat.maxTokens : this.#trimmedAllowance(count, usable);
  }

  /** A shorter answer is still an answer, unless it is to replace the user's own text. */
  #trimmedAllowance(promptTokens: number, window: number): number {
    const { chat, model, logger } = this.#fitting;
    const affordable = window - promptTokens;
    if (chat.requireCompleteOutput || affordable < MIN_OUTPUT_TOKENS) {
      const needed = promptTokens + this.#reserve;
      throw new ModelError(
        `This content needs about ${needed} tokens of context, but ${model.name} can only use ${window} on this computer.`,
        'CONTEXT_TOO_LARGE',
        { modelId: model.id, modelName: model.name, neededTokens: needed, maxContextTokens: window },
      );
    }
    const granted = Math.min(affordable, chat.maxTokens);
    const facts = { model: model.id, requested: chat.maxTokens, granted, promptTokens, window };
    logger.info('Trimming the output allowance to fit the context window', facts);
    return granted;
  }

  async #growTo(contextSize: number): Promise<void> {
    if (this.#window === 0) await this.#startAt(contextSize);
    else if (contextSize < this.#smallestRefused) await this.#fitting.alone(() => this.#startAt(contextSize));
  }

  /** A start ends the running server first, so a failed growth has to bring the earlier window back. */
  async #startAt(contextSize: number): Promise<void> {
    const { server, wish, model, logger } = this.#fitting;
    const earlier = this.#window;
    logger.debug('INFERENCE_STARTING_SERVER', { requestedModel: model.id, contextSize }, 'reasoning');
    try {
      await server.start({ ...wish, contextSize, cacheRamMiB: this.#ceiling?.cacheRamMiB });
      if (this.#window < contextSize) this.#smallestRefused = contextSize;
      logger.debug('INFERENCE_SERVER_STARTED', { model: model.id, contextSize: this.#window }, 'reasoning');
    } catch (failure) {
      const facts = { model: model.id, contextSize, error: messageOf(failure) };
      if (earlier === 0 || earlier >= contextSize || failure instanceof StartInterruptedError) {
        logger.error('llama-server could not be started', facts);
        throw notStartedError(model);
      }
      logger.warn('llama-server failed to grow; restoring the previous context', {
        ...facts,
        restored: earlier,
      });
      this.#smallestRefused = contextSize;
      await this.#startAt(earlier);
    }
  }
}
