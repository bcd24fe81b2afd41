import { answerWithin } from '../../../shared/async/answerWithin.ts';
import { type Deferred, deferred } from '../../../shared/async/deferred.ts';
import type { ClipboardVisitor } from '../../../shell/index.ts';

/** Whether a visitor is the program that the keys are for, or comes for it. Null where that cannot be told. */
type IsMeantFor = (visitor: ClipboardVisitor) => Promise<boolean | null>;

/** Whoever looks at all that is copied does so at once. Later it may well be the user who pastes it. */
const AT_ONCE_MS = 300;

/**
 * Knows whether a lent text has arrived where it was to go. Two things tell: it was fetched after the keys, and by whom they
 * were meant for.
 */
export class Arrival {
  /**
   * Histories, screen readers and others who fetch what is copied also when nobody pastes, by their names: some start anew
   * for each text.
   */
  readonly #lookers = new Set<string>();
  #offeredAt = 0;
  #paste: { isMeantFor: IsMeantFor; arrived: Deferred<true> } | null = null;

  /** Something else stands on the clipboard from here on. */
  offer(): void {
    this.#offeredAt = Date.now();
    this.#paste = null;
  }

  /** To be called right before the keys. */
  expect(isMeantFor: IsMeantFor): void {
    this.#paste = { isMeantFor, arrived: deferred() };
  }

  async tell(coming: Promise<ClipboardVisitor | null>): Promise<void> {
    const paste = this.#paste;
    const isAtOnce = Date.now() - this.#offeredAt < AT_ONCE_MS;
    const visitor = await coming;
    // A program in front stays
    if (visitor === null) return;
    if (!paste) {
      if (isAtOnce && visitor.name) this.#lookers.add(visitor.name);
    } else if ((await paste.isMeantFor(visitor)) ?? !this.#lookers.has(visitor.name))
      paste.arrived.resolve(true);
  }

  /** False: not within the time. */
  async within(limitMs: number): Promise<boolean> {
    return this.#paste !== null && answerWithin(this.#paste.arrived.promise, limitMs, false);
  }
}
