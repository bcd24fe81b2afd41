/*
 * Lets asynchronous placements overtake one another without harm. Each request takes its number
 * from a shared counter, and whatever raises the counter makes the requests before it stale. A
 * flag for placement by hand turns new requests away until it is reset.
 */
import type { Rect } from '../../../shell/index.ts';

export type PlacementResult =
  | { applied: true; bounds: Rect }
  | { applied: false; reason: 'manual-position' | 'superseded' | 'same-display' };

/** Automatic placement: the latest request wins, and none moves a pill that the user has put somewhere. */
export class MainWindowPlacementCoordinator {
  #latest = 0;
  #placedByHand = false;

  get placedByHand(): boolean {
    return this.#placedByHand;
  }

  cancelPending(): void {
    this.#latest += 1;
  }

  markManuallyPositioned(): void {
    this.#placedByHand = true;
    this.cancelPending();
  }

  resetManualPosition(): void {
    this.#placedByHand = false;
    this.cancelPending();
  }

  async request<Place>(
    resolve: () => Promise<Place>,
    apply: (place: Place, isCurrent: () => boolean) => Promise<PlacementResult>,
  ): Promise<PlacementResult> {
    if (this.#placedByHand) return { applied: false, reason: 'manual-position' };
    this.cancelPending();
    const request = this.#latest;
    // Apply gets this check too, because the counter can also move on during its own awaits.
    const isCurrent = () => this.#latest === request;
    const place = await resolve();
    return isCurrent() ? apply(place, isCurrent) : { applied: false, reason: 'superseded' };
  }
}
