import type { Point, Rect, Size } from './index.ts';

export const wholePixels = ({ x, y, width, height }: Rect): Rect => ({
  x: Math.round(x),
  y: Math.round(y),
  width: Math.max(1, Math.round(width)),
  height: Math.max(1, Math.round(height)),
});

export const sameRect = (a: Rect, b: Rect): boolean => samePlace(a, b) && sameSize(a, b);
export const samePlace = (a: Point, b: Point): boolean => a.x === b.x && a.y === b.y;
export const sameSize = (a: Size, b: Size): boolean => a.width === b.width && a.height === b.height;

/** From the pages' pixels to the screen's, or back with the inverse. */
export const scaled = ({ x, y, width, height }: Rect, factor: number): Rect =>
  wholePixels({ x: x * factor, y: y * factor, width: width * factor, height: height * factor });

/** Negative sizes where the two don't meet. */
export function intersection(a: Rect, b: Rect): Rect {
  const x = Math.max(a.x, b.x);
  const y = Math.max(a.y, b.y);
  return {
    x,
    y,
    width: Math.min(a.x + a.width, b.x + b.width) - x,
    height: Math.min(a.y + a.height, b.y + b.height) - y,
  };
}
