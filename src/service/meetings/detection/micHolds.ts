import { EventEmitter } from 'node:events';
import type { ShellWindow } from '../../../shell/index.ts';
import { whenPageEnds } from '../../core/hub/whenPageEnds.ts';

/** The windows that have the microphone open for one purpose. */
export class MicHolds extends EventEmitter<{ changed: [isHeld: boolean] }> {
  /** With how to stop watching each. */
  readonly #holders = new Map<ShellWindow, () => void>();

  get isHeld(): boolean {
    return this.#holders.size > 0;
  }

  readonly tell = (window: ShellWindow, isHeld: boolean): void =>
    isHeld ? this.#hold(window) : this.#release(window);

  #hold(window: ShellWindow): void {
    if (this.#holders.has(window)) return;
    this.#holders.set(
      window,
      whenPageEnds(window, () => this.#release(window)),
    );
    this.emit('changed', true);
  }

  #release(window: ShellWindow): void {
    this.#holders.get(window)?.();
    if (this.#holders.delete(window)) this.emit('changed', this.isHeld);
  }
}
