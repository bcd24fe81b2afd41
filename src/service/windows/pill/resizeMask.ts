import { delay } from '../../../shared/async/delay.ts';
import type { PillAnchor } from '../../../shared/bridge/windowRecords.ts';
import type { Rect, ShellWindow } from '../../../shell/index.ts';
import type { Push } from '../../core/hub/hub.ts';

const ANSWER_WITHIN_MS = 60;

/**
 * A compositor can paint a new size one frame before the new position, which visibly kicks the pill. So the page
 * holds its content in place first and says when it does; a page too busy to answer is not waited for long.
 */
export class ResizeMask {
  readonly #push: Push;
  #token = 0;
  #armed: (() => void) | null = null;

  constructor(push: Push) {
    this.#push = push;
  }

  async prepare(window: ShellWindow, bounds: Rect, anchor: PillAnchor): Promise<void> {
    this.#token += 1;
    const armed = new Promise<void>((resolve) => {
      this.#armed = resolve;
    });
    this.#push.to(window, 'onMainWindowWillResize', { bounds, anchor, token: this.#token });
    await Promise.race([armed, delay(ANSWER_WITHIN_MS)]);
    this.#armed = null;
  }

  acknowledge(token: number): void {
    if (token === this.#token) this.#armed?.();
  }

  /** Before a move that no mask was armed for. */
  drop(window: ShellWindow): void {
    this.#push.to(window, 'onMainWindowWillResize', { anchor: 'none' });
  }
}
