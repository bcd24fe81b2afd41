import type { MainWindowInputRegion } from '../../../../shared/bridge/windowRecords.ts';

interface InputRegionNeeds {
  /** What takes the pointer now; null is the whole window. */
  measure(): MainWindowInputRegion | null;
  /** Answers whether anybody sees the window. */
  send(region: MainWindowInputRegion | null): Promise<boolean | null>;
}

const SAMPLE_MS = 50;
/** Longer than any movement of the pill takes to begin. */
const SAMPLES_AT_REST = 10;

/** Only the pill itself takes the pointer; clicks beside it reach the window beneath. */
export function regionOf(element: Element | null, takesPointer: boolean): MainWindowInputRegion {
  const viewport = { viewportWidth: window.innerWidth, viewportHeight: window.innerHeight };
  const { x, y, width, height } = element && takesPointer ? element.getBoundingClientRect() : new DOMRect();
  return { x, y, width, height, ...viewport };
}

/**
 * Keeps the window's input region on the pill while it moves and grows. A pill at rest is not watched: whoever changes
 * it calls `wake`.
 */
export class InputRegionKeeper {
  readonly #needs: InputRegionNeeds;
  #timer: ReturnType<typeof setInterval> | undefined;
  #last: string | null = null;
  #unchanged = 0;
  #generation = 0;

  constructor(needs: InputRegionNeeds) {
    this.#needs = needs;
  }

  wake(): void {
    this.#unchanged = 0;
    this.#timer ??= setInterval(() => this.#sample(), SAMPLE_MS);
    this.#sample();
  }

  /** The desktop can forget the region when it resizes or shows a window, so the next one is sent in any case. */
  renew(): void {
    this.#last = null;
    this.wake();
  }

  /** Until the next `wake`. */
  rest(): void {
    this.#generation += 1;
    clearInterval(this.#timer);
    this.#timer = undefined;
  }

  #sample(): void {
    const region = this.#needs.measure();
    const signature = JSON.stringify(region);
    if (signature === this.#last) {
      this.#unchanged += 1;
      if (this.#unchanged >= SAMPLES_AT_REST) this.rest();
      return;
    }
    this.#last = signature;
    this.#unchanged = 0;
    void this.#send(region);
  }

  /** An answer that comes after the next rest or stop says nothing about now. */
  async #send(region: MainWindowInputRegion | null): Promise<void> {
    const generation = this.#generation;
    const isSeen = await this.#needs.send(region).catch(() => null);
    if (generation !== this.#generation || isSeen) return;
    this.#last = null;
    this.rest();
  }
}
