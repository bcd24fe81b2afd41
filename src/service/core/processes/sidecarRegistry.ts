import { answerWithin } from '../../../shared/async/answerWithin.ts';
import type { Logger } from '../../../shared/logger.ts';
import { messageOf } from '../../../shared/messageOf.ts';

const SHUTDOWN_DEADLINE_MS = 8000;

/** Knows how to stop each long-lived helper, so that quitting stops them all at once. */
export class SidecarRegistry {
  readonly #logger: Logger;
  readonly #deadlineMs: number;
  readonly #sidecars: Array<{ name: string; stop: () => Promise<unknown> }> = [];

  constructor({ logger, deadlineMs = SHUTDOWN_DEADLINE_MS }: { logger: Logger; deadlineMs?: number }) {
    this.#logger = logger;
    this.#deadlineMs = deadlineMs;
  }

  register(name: string, stop: () => Promise<unknown>): void {
    this.#sidecars.push({ name, stop });
  }

  /** Ends when every stop has ended or the deadline has passed. Never fails. */
  async shutdownAll(): Promise<void> {
    const stopped = Promise.all(this.#sidecars.map((sidecar) => this.#stop(sidecar)));
    await answerWithin(stopped, this.#deadlineMs, undefined);
  }

  async #stop({ name, stop }: { name: string; stop: () => Promise<unknown> }): Promise<void> {
    try {
      await stop();
    } catch (failure) {
      this.#logger.error('sidecar stop failed', { name, error: messageOf(failure) });
    }
  }
}
