import type { Bounds } from '../../../../shared/bridge/windowRecords.ts';

/** Scaled displays round the bounds that are set and those that are reported. */
const BOUNDS_TOLERANCE_PX = 2;
/** A move and a resize can arrive one frame apart. */
export const SETTLED_FRAME_COUNT = 2;
const SETTLE_TIMEOUT_MS = 900;

/** Where the page believes its window to be. */
export const readPageBounds = (): Bounds => ({
  x: window.screenX,
  y: window.screenY,
  width: window.innerWidth,
  height: window.innerHeight,
});

export const boundsMatch = (a: Bounds, b: Bounds): boolean =>
  (['x', 'y', 'width', 'height'] as const).every(
    (side) => Math.abs(a[side] - b[side]) <= BOUNDS_TOLERANCE_PX,
  );

/** Settles when the page has stood in these bounds for two frames, or when it has waited long enough. Never fails. */
export function waitForPageBounds(target: Bounds): Promise<void> {
  if (typeof requestAnimationFrame !== 'function') return Promise.resolve();
  return new Promise((resolve) => {
    let matchingFrames = 0;
    let frame = 0;
    const finish = () => {
      clearTimeout(timeout);
      cancelAnimationFrame(frame);
      resolve();
    };
    const timeout = setTimeout(finish, SETTLE_TIMEOUT_MS);
    const sample = () => {
      matchingFrames = boundsMatch(readPageBounds(), target) ? matchingFrames + 1 : 0;
      if (matchingFrames >= SETTLED_FRAME_COUNT) finish();
      else frame = requestAnimationFrame(sample);
    };
    frame = requestAnimationFrame(sample);
  });
}
