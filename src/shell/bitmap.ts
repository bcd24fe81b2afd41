import type { Rect, Size } from './index.ts';

export interface Bitmap extends Size {
  /** Blue, green, red, alpha, as the display server wants them: the colours are multiplied by the alpha already. */
  bgra: Buffer;
}

const BYTES = 4;

const pixelsOf = ({ bgra }: Bitmap) => new Int32Array(bgra.buffer, bgra.byteOffset, bgra.length / BYTES);

/** The smallest rectangle outside of which two bitmaps of one size are the same; null when they are the same. */
export function changedPart(before: Bitmap, after: Bitmap): Rect | null {
  const { width, height } = after;
  const [old, now] = [pixelsOf(before), pixelsOf(after)];
  let [left, right, top, bottom] = [width, -1, height, -1];
  for (let y = 0; y < height; y++) {
    const start = y * width;
    let first = 0;
    while (first < width && old[start + first] === now[start + first]) first++;
    if (first === width) continue;
    let last = width - 1;
    while (old[start + last] === now[start + last]) last--;
    if (first < left) left = first;
    if (last > right) right = last;
    if (top === height) top = y;
    bottom = y;
  }
  return bottom < 0 ? null : { x: left, y: top, width: right - left + 1, height: bottom - top + 1 };
}

export function cutOut({ width, bgra }: Bitmap, part: Rect): Bitmap {
  const rows = Array.from({ length: part.height }, (_, row) => {
    const start = ((part.y + row) * width + part.x) * BYTES;
    return bgra.subarray(start, start + part.width * BYTES);
  });
  return { width: part.width, height: part.height, bgra: Buffer.concat(rows) };
}

/** The inverse. */
export function putIn(bitmap: Bitmap, { x, y, width, height }: Rect, { bgra }: Bitmap): void {
  for (let row = 0; row < height; row++) {
    bgra.copy(
      bitmap.bgra,
      ((y + row) * bitmap.width + x) * BYTES,
      row * width * BYTES,
      (row + 1) * width * BYTES,
    );
  }
}

/** Lays the pixels of a canvas (red, green, blue, alpha; not multiplied) over a bitmap of the same size. */
export function layOver({ width, height, bgra }: Bitmap, rgba: Buffer): Bitmap {
  const mixed = Buffer.from(bgra);
  for (let at = 0; at < mixed.length; at += BYTES) {
    const alpha = rgba[at + 3] as number;
    if (alpha === 0) continue;
    const mix = (below: number, above: number) => Math.round((above * alpha + below * (255 - alpha)) / 255);
    mixed[at] = mix(mixed[at] as number, rgba[at + 2] as number);
    mixed[at + 1] = mix(mixed[at + 1] as number, rgba[at + 1] as number);
    mixed[at + 2] = mix(mixed[at + 2] as number, rgba[at] as number);
    mixed[at + 3] = mix(mixed[at + 3] as number, 255);
  }
  return { width, height, bgra: mixed };
}
