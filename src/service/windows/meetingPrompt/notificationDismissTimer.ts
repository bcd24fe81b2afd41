/** The card never goes at the moment that the pointer leaves it. */
const MIN_RESUME_MS = 5000;

/** A countdown that waits while the user looks at the card. */
export class NotificationDismissTimer {
  readonly #expired: () => void;
  #timer: NodeJS.Timeout | undefined;
  #endsAt = 0;
  /** Only while it waits. */
  #leftMs: number | null = null;

  constructor(expired: () => void) {
    this.#expired = expired;
  }

  start(ms: number): void {
    this.cancel();
    this.#endsAt = Date.now() + ms;
    this.#timer = setTimeout(this.#expired, ms);
  }

  pause(): void {
    if (!this.#timer) return;
    const leftMs = this.#endsAt - Date.now();
    this.cancel();
    this.#leftMs = leftMs;
  }

  resume(): void {
    if (this.#leftMs !== null) this.start(Math.max(this.#leftMs, MIN_RESUME_MS));
  }

  cancel(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    this.#leftMs = null;
  }
}
