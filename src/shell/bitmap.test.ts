import { expect, it } from 'vitest';
import { type Bitmap, changedPart, cutOut, layOver, putIn } from './bitmap.ts';

/** Three pixels wide, one number a pixel. */
const bitmap = (...pixels: number[]): Bitmap => ({
  width: 3,
  height: pixels.length / 3,
  bgra: Buffer.from(Int32Array.from(pixels).buffer),
});

it.each([
  ['nothing', [1, 2, 3, 4, 5, 6, 7, 8, 9], null],
  ['one pixel', [1, 2, 3, 4, 0, 6, 7, 8, 9], { x: 1, y: 1, width: 1, height: 1 }],
  ['two corners', [1, 2, 0, 4, 5, 6, 0, 8, 9], { x: 0, y: 0, width: 3, height: 3 }],
  ['a column', [1, 0, 3, 4, 0, 6, 7, 8, 9], { x: 1, y: 0, width: 1, height: 2 }],
])('finds what changed: %s', (_what, pixels, part) => {
  expect(changedPart(bitmap(1, 2, 3, 4, 5, 6, 7, 8, 9), bitmap(...pixels))).toEqual(part);
});

it('puts a part back where it was cut out', () => {
  const whole = bitmap(1, 2, 3, 4, 5, 6, 7, 8, 9);
  const part = { x: 1, y: 1, width: 2, height: 2 };
  const taken = cutOut(whole, part);
  expect([...new Int32Array(Uint8Array.from(taken.bgra).buffer)]).toEqual([5, 6, 8, 9]);
  const empty = bitmap(0, 0, 0, 0, 0, 0, 0, 0, 0);
  putIn(empty, part, taken);
  expect(empty).toEqual(bitmap(0, 0, 0, 0, 5, 6, 0, 8, 9));
});

it('lays a canvas over what is there, also over nothing', () => {
  const below = { width: 3, height: 1, bgra: Buffer.from([10, 20, 30, 255, 10, 20, 30, 255, 0, 0, 0, 0]) };
  const canvas = Buffer.from([200, 100, 50, 255, 200, 100, 50, 0, 200, 100, 50, 51]);
  expect([...layOver(below, canvas).bgra]).toEqual([50, 100, 200, 255, 10, 20, 30, 255, 10, 20, 40, 51]);
});
