import { positiveIdOrNull } from '../storage/values.ts';

/** Long enough for the naming of speakers that the same event has set off to land first. */
export const NOTE_DEBOUNCE_MS = 2500;
export const ALL_DEBOUNCE_MS = 600;

/** Gathers changes, so that a burst of them costs one pass, and lets one pass run at a time. */
export class LabelPassQueue {
  /** Over these notes, or over all. It never fails. */
  readonly #pass: (noteIds: number[] | null) => Promise<unknown>;
  readonly #notes = new Set<number>();
  #wantsAll = false;
  #timer: ReturnType<typeof setTimeout> | undefined;
  #running: Promise<unknown> = Promise.resolve();

  constructor(pass: (noteIds: number[] | null) => Promise<unknown>) {
    this.#pass = pass;
  }

  noteChanged(noteId: number): void {
    if (positiveIdOrNull(noteId) === null) return;
    this.#notes.add(noteId);
    this.#schedule();
  }

  labelsChanged(): void {
    this.#wantsAll = true;
    this.#schedule();
  }

  /** Settles when all that was pending has been through a pass. */
  async flush(): Promise<void> {
    clearTimeout(this.#timer);
    this.#running = this.#running.then(() => this.#takePending());
    await this.#running;
  }

  stop(): void {
    clearTimeout(this.#timer);
  }

  #schedule(): void {
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => this.flush(), this.#wantsAll ? ALL_DEBOUNCE_MS : NOTE_DEBOUNCE_MS);
  }

  async #takePending(): Promise<void> {
    const noteIds = this.#wantsAll ? null : [...this.#notes];
    this.#wantsAll = false;
    this.#notes.clear();
    if (noteIds?.length !== 0) await this.#pass(noteIds);
  }
}
