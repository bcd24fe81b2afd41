/** Stops and archivings that still run. A restart for an update waits for them, and so does a pass. */
export class WrapUps {
  /** With the note whose sound each brings into the archive. */
  readonly #running = new Map<Promise<unknown>, number | null>();

  track<Result>(work: Promise<Result>, noteId: number | null = null): Promise<Result> {
    const tracked = work.finally(() => this.#running.delete(tracked));
    this.#running.set(tracked, noteId);
    return tracked;
  }

  get isRunning(): boolean {
    return this.#running.size > 0;
  }

  /** Also while its speakers are still told apart. */
  holds(noteId: number): boolean {
    return [...this.#running.values()].includes(noteId);
  }

  async idle(): Promise<void> {
    while (this.isRunning) await Promise.allSettled(this.#running.keys());
  }
}
