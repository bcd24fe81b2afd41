/*
 * Checks at seven scales that 200 rectangles, some at negative positions, come back unchanged from
 * `toScreen` followed by `toPage`.
 */
import { describe, expect, it } from 'vitest';
import { toPage, toScreen } from './geometry.ts';

describe('On a scaled display', () => {
  it.each([1, 1.1, 1.25, 1.5, 1.75, 2, 3])('a page sees the numbers that were asked for, at %d', (scale) => {
    for (let step = 0; step < 200; step++) {
      const bounds = { x: step - 50, y: 3 * step, width: 100 + step, height: 60 + 7 * step };
      expect(toPage(toScreen(bounds, scale), scale)).toEqual(bounds);
    }
  });
});
