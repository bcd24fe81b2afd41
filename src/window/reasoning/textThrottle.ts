/** Shows growing text at once, and from then on at most once an interval. */
export class TextThrottle {
  readonly #intervalMs: number;
  readonly #show: () => void;
  #shownAt = Number.NEGATIVE_INFINITY;
  #timer: ReturnType<typeof setTimeout> | undefined;

  constructor(intervalMs: number, show: () => void) {
    this.#intervalMs = intervalMs;
    this.#show = show;
  }

  /** There is more to show. */
  touch(): void {
    if (this.#timer !== undefined) return;
    const wait = this.#shownAt + this.#intervalMs - performance.now();
    if (wait <= 0) this.flush();
    else this.#timer = setTimeout(() => this.flush(), wait);
  }

  flush(): void {
    this.stop();
    this.#shownAt = performance.now();
    this.#show();
  }

  stop(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
  }
}
