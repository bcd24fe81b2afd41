import type { Logger } from '../../shared/logger.ts';
import { messageOf } from '../../shared/messageOf.ts';

const INTERVAL_MS = 120_000;
const MAX_INTERVAL_MS = 1_800_000;
const FOCUS_SYNC_THROTTLE_MS = 30_000;

/** Windows get the focus all the time. */
export function throttledForFocus(sync: () => unknown): () => void {
  let lastAt = -Infinity;
  return () => {
    if (Date.now() - lastAt < FOCUS_SYNC_THROTTLE_MS) return;
    lastAt = Date.now();
    sync();
  };
}

/** Repeats a sync, and less often while it fails. */
export class CalendarSyncInterval {
  readonly #sync: () => Promise<void>;
  readonly #logger: Logger;
  readonly #logScope: string;
  #timer: NodeJS.Timeout | undefined;
  #failures = 0;

  constructor(sync: () => Promise<void>, { logger, logScope }: { logger: Logger; logScope: string }) {
    this.#sync = sync;
    this.#logger = logger;
    this.#logScope = logScope;
  }

  start(): void {
    this.#schedule(0);
  }

  stop(): void {
    clearInterval(this.#timer);
    this.#timer = undefined;
  }

  /** A sync out of turn. Its success ends the slower pace; its failure only goes to the log. */
  async syncNow(failureText: string): Promise<boolean> {
    try {
      await this.#sync();
      if (this.#timer && this.#failures > 0) this.#schedule(0);
      return true;
    } catch (error) {
      this.#logger.error(failureText, { error: messageOf(error) }, this.#logScope);
      return false;
    }
  }

  #schedule(failures: number): void {
    this.stop();
    this.#failures = failures;
    const intervalMs = Math.min(INTERVAL_MS * 2 ** failures, MAX_INTERVAL_MS);
    this.#logger.info(
      'Calendar sync scheduled',
      { intervalMs, consecutiveFailures: failures },
      this.#logScope,
    );
    this.#timer = setInterval(async () => {
      if (!(await this.syncNow('Calendar sync failed')) && this.#timer) this.#schedule(this.#failures + 1);
    }, intervalMs);
  }
}
