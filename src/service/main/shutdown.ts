import { delay } from '../../shared/async/delay.ts';
import type { Scope } from '../../shared/async/scope.ts';
import type { Logger } from '../../shared/logger.ts';

/** Helpers get 8 s to end; the settings and the log are written after them. */
const DEADLINE_MS = 9000;

/** Enough for what is nearly done, such as a key that was typed a moment ago, also on a busy computer. */
const PATIENCE_MS = 4000;

interface ShutdownNeeds {
  /** Everything that was started, the newest last. */
  scope: Scope;
  logger: Logger;
  exit?(code: number): void;
  deadlineMs?: number;
}

/** Ends the service once: in order, at most for a moment, and at once when it is asked again. */
export class Shutdown {
  readonly #needs: ShutdownNeeds;
  readonly #patience = new AbortController();
  #isShuttingDown = false;

  constructor(needs: ShutdownNeeds) {
    this.#needs = needs;
  }

  get isShuttingDown(): boolean {
    return this.#isShuttingDown;
  }

  /** Fires a moment into the shutdown, for what may wait for the user without end. */
  get impatience(): AbortSignal {
    return this.#patience.signal;
  }

  /** For whoever finds that nothing is left to do: it hurries no shutdown that is under way. */
  readonly quitOnce = (): void => {
    if (!this.#isShuttingDown) void this.quit();
  };

  /** May come at any moment of the start: it stops what exists by then. */
  readonly quit = async (code = 0): Promise<void> => {
    const { scope, logger, exit = process.exit, deadlineMs = DEADLINE_MS } = this.#needs;
    if (!this.#isShuttingDown) {
      this.#isShuttingDown = true;
      setTimeout(() => this.#patience.abort(), PATIENCE_MS).unref();
      const stopped = scope.stop().catch((failures) => logger.error('Some parts did not stop', failures));
      await Promise.race([stopped, delay(deadlineMs)]);
    }
    exit(code);
  };
}
