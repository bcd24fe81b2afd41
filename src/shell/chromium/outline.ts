import type { Bitmap } from '../bitmap.ts';
import type { Rect } from '../index.ts';

const VISIBLE_ALPHA = 100;

/** What can be seen of a picture, as one rectangle for each unbroken run of pixels in a row. */
export function outlineOf({ width, height, bgra }: Bitmap): Rect[] {
  const runs: Rect[] = [];
  for (let y = 0; y < height; y++) {
    let start = -1;
    for (let x = 0; x <= width; x++) {
      const visible = x < width && (bgra[(y * width + x) * 4 + 3] as number) > VISIBLE_ALPHA;
      if (visible && start < 0) start = x;
      if (!visible && start >= 0) {
        runs.push({ x: start, y, width: x - start, height: 1 });
        start = -1;
      }
    }
  }
  return runs;
}
