import { SharedTurns } from '../../../shared/async/sharedTurns.ts';
import type { ServerProcess } from './serverProcess.ts';

export class StartInterruptedError extends Error {
  constructor(name: string) {
    super(`${name} startup interrupted by stop`);
  }
}

/** What a manager answers to who wants its server ready. */
export type ServerStart = { success: true; port: number } | { success: false; reason: string };

/** Throws once somebody has asked for a stop. */
export type AssertWanted = () => void;

/** Of work that others interrupt. */
const MOST_TRIES = 6;

/** At most one local server, for tasks that may each want it started in another way. */
export class SharedServer<Server extends ServerProcess> {
  current: Server | null = null;
  /** A start that is under way. */
  starting: Promise<void> | null = null;
  /** How often a stop was asked for. */
  stops = 0;
  readonly #name: string;
  readonly #notBefore: Promise<unknown>;
  readonly #turns = new SharedTurns();
  readonly #uses = new Set<Promise<unknown>>();
  /** Fires when the next one comes. */
  #free = new AbortController();
  #isOver = false;

  /** No server starts before `notBefore` has settled. */
  constructor(name: string, notBefore: Promise<unknown> = Promise.resolve()) {
    this.#name = name;
    this.#notBefore = notBefore;
  }

  /**
   * Runs `work` once `start` has made the wanted server ready, and keeps that server until the work has ended. Work
   * that wants the server started in another way waits for its turn.
   */
  async use<Result>(
    wish: unknown,
    start: (assertWanted: AssertWanted) => Promise<void>,
    work: () => Promise<Result>,
    signal?: AbortSignal,
  ): Promise<Result> {
    const assertWanted = this.#interruption();
    const use = this.#turns.run(
      JSON.stringify(wish),
      async () => {
        assertWanted();
        await this.ensure(start);
        return work();
      },
      signal,
    );
    this.#uses.add(use);
    this.#free.abort();
    return use.finally(() => this.#uses.delete(use));
  }

  /**
   * For who can wait: runs `work` on the present server while nobody else uses it. Whoever comes fires its signal, and it
   * begins anew after them. Null where no server fits, or where others come so often that the work would never end.
   */
  async lendBetween<Result>(
    fits: (server: Server) => boolean,
    work: (server: Server, free: AbortSignal) => Promise<Result>,
    signal: AbortSignal,
  ): Promise<Result | null> {
    for (let tries = 0; tries < MOST_TRIES; tries++) {
      while (this.#uses.size > 0) await Promise.allSettled(this.#uses);
      signal.throwIfAborted();
      const { current } = this;
      if (!current?.ready || !fits(current)) return null;
      if (this.#free.signal.aborted) this.#free = new AbortController();
      const free = this.#free.signal;
      try {
        return await work(current, AbortSignal.any([free, signal]));
      } catch (failure) {
        if (signal.aborted || !free.aborted) throw failure;
      }
    }
    return null;
  }

  /** Whoever comes while a start is under way wants the same server: other wishes wait for their turn. */
  ensure(start: (assertWanted: AssertWanted) => Promise<void>): Promise<void> {
    const assertWanted = this.#interruption();
    this.starting ??= this.#notBefore
      .then(() => start(assertWanted))
      .finally(() => {
        this.starting = null;
      });
    return this.starting;
  }

  /** Ends the present server, to make room for another. */
  async end(): Promise<void> {
    const server = this.current;
    await server?.stop();
    if (this.current === server) this.current = null;
  }

  /** Ends the server, whatever it is doing, and a start that is under way. Never fails. */
  async stop(): Promise<void> {
    this.stops++;
    await this.end();
    await this.starting?.catch(() => undefined);
  }

  /** Ends the server for good: whoever wants one later gets none, or it would outlive the application. */
  shutDown(): Promise<void> {
    this.#isOver = true;
    return this.stop();
  }

  #interruption(): AssertWanted {
    const { stops } = this;
    return () => {
      if (this.#isOver || this.stops !== stops) throw new StartInterruptedError(this.#name);
    };
  }
}
