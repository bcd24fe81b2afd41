import { answerWithin } from '../shared/async/answerWithin.ts';

/** A page that nobody sees may never paint. */
const AT_LATEST_AFTER_MS = 1000;

/** Settles when the page's first picture is on the screen: work that holds the page up belongs after that. */
export function firstPaint(): Promise<void> {
  const painted = new Promise<void>((resolve) => {
    new PerformanceObserver(() => resolve()).observe({ type: 'paint', buffered: true });
  });
  return answerWithin(painted, AT_LATEST_AFTER_MS, undefined);
}
