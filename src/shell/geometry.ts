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

export const holds = ({ x, y, width, height }: Rect, point: Point): boolean =>
  point.x >= x && point.y >= y && point.x < x + width && point.y < y + height;

/** Binary fractions: 1.1 times 100 is a little more than 110. */
const NEARLY = 1e-6;
const down = (value: number) => Math.floor(value + NEARLY);
const up = (value: number) => Math.ceil(value - NEARLY);

/**
 * From the pages' pixels to the screen's. The browser tells a page every pixel that its window touches; a window that
 * stays within the screen pixels of its rectangle makes the page see just the numbers that were asked for.
 */
export function toScreen({ x, y, width, height }: Rect, scale: number): Rect {
  const left = up(x * scale);
  const top = up(y * scale);
  return {
    x: left,
    y: top,
    width: Math.max(1, down((x + width) * scale) - left),
    height: Math.max(1, down((y + height) * scale) - top),
  };
}

export function toPage({ x, y, width, height }: Rect, scale: number): Rect {
  const left = down(x / scale);
  const top = down(y / scale);
  return { x: left, y: top, width: up((x + width) / scale) - left, height: up((y + height) / scale) - top };
}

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
