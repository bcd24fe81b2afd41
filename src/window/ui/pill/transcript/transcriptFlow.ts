import { delay } from '../../../../shared/async/delay.ts';
import { NewestRequest } from '../../../../shared/async/newestRequest.ts';
import type { ResizeResult } from '../../../../shared/bridge/windowRecords.ts';
import { waitForVisualFrames } from '../../../waitForVisualFrames.ts';
import { createLatestValueScheduler } from './latestValueScheduler.ts';

const RENDER_INTERVAL_MS = 50;
const SHELL_GROW_MS = 180;
const MEASUREMENT_FRAMES = 8;

export interface TranscriptTexts {
  text: string;
  /** What will show next; it is laid out unseen first. */
  measurementText: string;
}

export interface TranscriptFlowNeeds {
  resizeToContent(surfaceHeight: number): Promise<ResizeResult>;
  show(change: Partial<TranscriptTexts>): void;
}

/** Brings the words heard to the screen, each new line only after the window has grown for it. */
export class TranscriptFlow {
  readonly #needs: TranscriptFlowNeeds;
  readonly #scheduler = createLatestValueScheduler((text: string) => this.#measure(text), RENDER_INTERVAL_MS);
  readonly #resets = new NewestRequest();
  #source = '';
  #isFlowing = false;
  #isRevealing = false;
  #measured = '';
  #resize: { revision?: unknown; done: Promise<ResizeResult | null> } = { done: Promise.resolve(null) };

  constructor(needs: TranscriptFlowNeeds) {
    this.#needs = needs;
  }

  /** All that was heard, shown or not. */
  get source(): string {
    return this.#source;
  }

  /** Settles when the window has the height that was last asked for. */
  get resized(): Promise<unknown> {
    return this.#resize.done;
  }

  readonly requestHeight = (height: number, revision?: unknown): Promise<ResizeResult> => {
    const resize = this.#needs.resizeToContent(height);
    this.#resize = { revision, done: resize.catch(() => null) };
    return resize;
  };

  update(text: string, { immediate = false } = {}): void {
    this.#source = text;
    if (this.#isFlowing) this.#scheduler.push(text, { immediate });
  }

  /** For a surface whose text is not yet in sight: it is laid out at once. */
  prepare(): void {
    this.#measured = this.#source;
    this.#needs.show({ text: this.#source, measurementText: this.#source });
  }

  start(): void {
    this.#isFlowing = true;
    this.update(this.#source, { immediate: true });
  }

  pause(): void {
    this.#isFlowing = false;
    this.#scheduler.cancel();
  }

  clear(): void {
    this.#scheduler.cancel();
    this.#resets.begin();
    this.#source = '';
    this.#measured = '';
    this.#needs.show({ text: '', measurementText: '' });
  }

  #measure(text: string): void {
    this.#measured = text;
    this.#needs.show({ measurementText: text });
    if (!this.#isRevealing) void this.#reveal();
  }

  /** A newer text waits for its turn: were it to overtake the older one, a fast speaker would see nothing at all. */
  async #reveal(): Promise<void> {
    this.#isRevealing = true;
    const stillHolds = this.#resets.join();
    const text = this.#measured;
    await waitForVisualFrames(2);
    for (let left = MEASUREMENT_FRAMES; left > 0 && this.#awaitsMeasure(text); left--)
      await waitForVisualFrames(1);
    if ((await this.#resize.done)?.changed) await delay(SHELL_GROW_MS);
    if (stillHolds()) this.#needs.show({ text });
    this.#isRevealing = false;
    if (this.#isFlowing && this.#measured !== text) void this.#reveal();
  }

  #awaitsMeasure(text: string): boolean {
    return this.#measured === text && this.#resize.revision !== text;
  }
}
