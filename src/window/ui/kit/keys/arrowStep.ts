/*
 * Turns an arrow key into a move by rows or by controls, with left and right swapped on a
 * right-to-left page.
 */
import { pageDirection } from '../pageDirection.ts';

/** Rows and controls to go on. */
export function arrowStep(key: string): { rows: number; controls: number } | undefined {
  const forward = pageDirection() === 'rtl' ? -1 : 1;
  return {
    ArrowUp: { rows: -1, controls: 0 },
    ArrowDown: { rows: 1, controls: 0 },
    ArrowLeft: { rows: 0, controls: -forward },
    ArrowRight: { rows: 0, controls: forward },
  }[key];
}
