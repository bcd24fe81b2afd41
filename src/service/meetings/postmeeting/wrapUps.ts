/** Stops and archivings that still run. A restart for an update waits for them, and so does a pass. */
export class WrapUps {
  readonly #running = new Set<Promise<unknown>>();

  track<Result>(work: Promise<Result>): Promise<Result> {
    const tracked = work.finally(() => this.#running.delete(tracked));
    this.#running.add(tracked);
    return tracked;
  }

  get isRunning(): boolean {
    return this.#running.size > 0;
  }

  async idle(): Promise<void> {
    while (this.isRunning) await Promise.allSettled(this.#running);
  }
}
