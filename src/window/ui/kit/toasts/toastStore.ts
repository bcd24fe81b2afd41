import { Countdown } from './countdown.ts';
import { resolveDuration, type Toast, type ToastOptions, type ToastPresentation } from './toast.ts';

const EXIT_MS = 200;

/** One with a button is about what has just been done, and no other. */
const saysTheSame = (one: ToastOptions, other: ToastOptions): boolean =>
  !one.action &&
  !other.action &&
  one.title === other.title &&
  one.description === other.description &&
  one.secondaryDescription === other.secondaryDescription;

/** The notices of one window, oldest first. Its functions keep their identity for the page's life. */
export class ToastStore {
  #toasts: readonly Toast[] = [];
  readonly #countdowns = new Map<string, Countdown>();
  readonly #listeners = new Set<() => void>();
  readonly #isScreenReaderOn: () => Promise<boolean>;

  constructor(isScreenReaderOn: () => Promise<boolean> = async () => false) {
    this.#isScreenReaderOn = isScreenReaderOn;
  }

  readonly getToasts = () => this.#toasts;

  readonly subscribe = (listener: () => void) => {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  };

  /** Answers the new toast's id. */
  readonly toast = (options: ToastOptions): string => {
    const id = Math.random().toString(36).slice(2, 11);
    const { presentation = 'standard' } = options;
    const duration = resolveDuration(options);
    const isReplaced = (other: Toast) =>
      presentation === other.presentation &&
      (presentation === 'dictation-error' || saysTheSame(options, other));
    for (const replaced of this.#toasts.filter(isReplaced)) this.#stopCountdown(replaced.id);
    this.#show([
      ...this.#toasts.filter((other) => !isReplaced(other)),
      { ...options, id, presentation, duration },
    ]);
    if (duration > 0) this.#countdowns.set(id, new Countdown(duration, () => this.dismiss(id)));
    if (duration > 0 && (options.action || options.actions?.length)) void this.#giveTimeToAnswer(id);
    return id;
  };

  /** Without an id it dismisses the newest toast. */
  readonly dismiss = (id = this.#toasts.findLast(({ isExiting }) => !isExiting)?.id): void => {
    if (!this.#toasts.some((toast) => toast.id === id && !toast.isExiting)) return;
    this.#stopCountdown(id);
    this.#show(this.#toasts.map((toast) => (toast.id === id ? { ...toast, isExiting: true } : toast)));
    setTimeout(() => this.#show(this.#toasts.filter((toast) => toast.id !== id)), EXIT_MS);
  };

  readonly dismissByPresentation = (presentation: ToastPresentation): void => {
    for (const toast of this.#toasts) if (toast.presentation === presentation) this.dismiss(toast.id);
  };

  /** Something new has begun: nobody answers any more, nor asks what became of the last dictation. */
  readonly dismissOutdated = (): void => {
    for (const toast of this.#toasts) if (toast.waitsForAnswer || toast.isOfDictation) this.dismiss(toast.id);
  };

  /** A toast that is being read stays. */
  pause(id: string): void {
    this.#countdowns.get(id)?.pause();
  }

  resume(id: string): void {
    this.#countdowns.get(id)?.resume();
  }

  stop(): void {
    for (const countdown of this.#countdowns.values()) countdown.stop();
    this.#countdowns.clear();
  }

  /** Who hears a notice read out needs longer to get to its button than it stays. */
  async #giveTimeToAnswer(id: string): Promise<void> {
    if (!(await this.#isScreenReaderOn())) return;
    this.#stopCountdown(id);
    this.#show(
      this.#toasts.map((toast) =>
        toast.id === id ? { ...toast, duration: 0, waitsForAnswer: true } : toast,
      ),
    );
  }

  #stopCountdown(id: string | undefined): void {
    if (id === undefined) return;
    this.#countdowns.get(id)?.stop();
    this.#countdowns.delete(id);
  }

  #show(toasts: readonly Toast[]): void {
    const gone = this.#toasts.filter(({ id }) => !toasts.some((toast) => toast.id === id));
    this.#toasts = toasts;
    for (const listener of this.#listeners) listener();
    for (const { onGone } of gone) onGone?.();
  }
}
