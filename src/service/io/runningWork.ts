import { answerWithin } from '../../shared/async/answerWithin.ts';

/** Longer than a program gets before it is ended by force. */
const PATIENCE_MS = 6000;

/** Work that a quit cancels and waits for, so that it can end its programs and remove its files. */
export class RunningWork {
  readonly #ending = new AbortController();
  readonly #running = new Set<Promise<unknown>>();

  /** The work's signal fires at a quit, and with `cancel`. */
  run<Result>(work: (signal: AbortSignal) => Promise<Result>, cancel?: AbortSignal): Promise<Result> {
    const { signal: ending } = this.#ending;
    const running = work(cancel ? AbortSignal.any([cancel, ending]) : ending).finally(() =>
      this.#running.delete(running),
    );
    this.#running.add(running);
    return running;
  }

  get isEnding(): boolean {
    return this.#ending.signal.aborted;
  }

  async stop(): Promise<void> {
    this.#ending.abort();
    await answerWithin(Promise.allSettled(this.#running), PATIENCE_MS, null);
  }
}
