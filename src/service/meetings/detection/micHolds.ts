import { EventEmitter } from 'node:events';
import { dictationMembers } from '../../../shared/bridge/dictation.ts';
import { only } from '../../../shared/bridge/member.ts';
import type { ShellWindow } from '../../../shell/index.ts';
import type { Hub } from '../../core/hub/hub.ts';
import { whenPageEnds } from '../../core/hub/whenPageEnds.ts';

/** The windows that keep the microphone open between dictations. While one does, its use is no sign of a meeting. */
export class MicHolds extends EventEmitter<{ changed: [isHeld: boolean] }> {
  /** With how to stop watching each. */
  readonly #holders = new Map<ShellWindow, () => void>();

  constructor(hub: Hub) {
    super();
    hub.handle(only(dictationMembers, 'micWarmHoldChanged'), {
      micWarmHoldChanged: (window, active) => (active ? this.#hold(window) : this.#release(window)),
    });
  }

  get isHeld(): boolean {
    return this.#holders.size > 0;
  }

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
