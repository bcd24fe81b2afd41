import { type RefObject, useLayoutEffect, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { VOICE_PILL_GROW_MS } from '../presentation/growTiming.ts';
import { animate } from './animate.ts';

const PRESENCE_MS = 280;
const BISECTIONS = 24;

/** `VOICE_PILL_GROW_EASING` for what is drawn by hand beside the pill. */
export function pillGrowEase(x: number): number {
  if (x <= 0) return 0;
  if (x >= 1) return 1;
  let [low, high, t] = [0, 1, x];
  for (let step = 0; step < BISECTIONS; step += 1) {
    const reached = 0.6 * t * (1 - t) ** 2 + t ** 3;
    if (reached < x) low = t;
    else high = t;
    t = (low + high) / 2;
  }
  return 3 * (1 - t) * t ** 2 + t ** 3;
}

/** Follows its targets along the pill's curve; new ones take over from wherever the values are. */
function useGrowingValues(targets: readonly number[], durationFrom: (now: readonly number[]) => number) {
  const [values, setValues] = useState(targets);
  const latest = useRef({ values, durationFrom });
  latest.current = { values, durationFrom };
  const key = targets.join();

  useLayoutEffect(() => {
    const { values: from, durationFrom: durationOf } = latest.current;
    const to = key.split(',').map(Number);
    if (from.join() === key) return;
    return animate(durationOf(from), (progress) => {
      const share = pillGrowEase(progress);
      // Not left to React's own time: it would be a frame behind the pill, which the style sheet moves
      flushSync(() => {
        setValues(to.map((target, index) => target * share + (from[index] ?? target) * (1 - share)));
      });
    });
  }, [key]);
  return values;
}

/** From 0, away, to 1, there. Turning back half-way takes half the time. */
export function usePresenceProgress(visible: boolean): number {
  const target = visible ? 1 : 0;
  const [presence = target] = useGrowingValues(
    [target],
    ([now = target]) => PRESENCE_MS * Math.abs(target - now),
  );
  return presence;
}

/**
 * The pill's box on its way from one footprint to the other: as it is in each frame, since a clock of our own would
 * be a frame ahead of the style sheet's or behind it.
 */
export function usePillFootprintTween(
  width: number,
  height: number,
  pill: RefObject<HTMLElement | null>,
): { w: number; h: number } {
  const [box, setBox] = useState({ w: width, h: height });
  const latest = useRef(box);
  latest.current = box;
  useLayoutEffect(() => {
    // A new pill has nothing to grow from, and work in its first frame would keep that from the screen
    if (latest.current.w === width && latest.current.h === height) return;
    return animate(VOICE_PILL_GROW_MS, (progress) => {
      const now = pill.current?.getBoundingClientRect();
      const grows = progress < 1 && now;
      flushSync(() => setBox(grows ? { w: now.width, h: now.height } : { w: width, h: height }));
    });
  }, [width, height, pill]);
  return box;
}
