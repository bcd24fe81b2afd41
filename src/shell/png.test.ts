/*
 * Builds tiny PNGs by hand and compares what decodePng makes of them with literal bytes. The rows
 * are given uncompressed, each led by its filter byte, so a test decides which way through the
 * decoder a row takes.
 */
import { deflateSync } from 'node:zlib';
import { expect, it } from 'vitest';
import { decodePng } from './png.ts';

function png(width: number, colourType: number, rows: number[][]): Buffer {
  // The last four bytes stay zero where a checksum belongs; decodePng steps over them without
  // reading.
  const chunk = (kind: string, body: Buffer) => {
    const head = Buffer.alloc(8);
    head.writeUInt32BE(body.length);
    head.write(kind, 4);
    return Buffer.concat([head, body, Buffer.alloc(4)]);
  };
  const header = Buffer.from([0, 0, 0, width, 0, 0, 0, rows.length, 8, colourType, 0, 0, 0]);
  const data = deflateSync(Buffer.from(rows.flat()));
  return Buffer.concat([
    Buffer.alloc(8),
    chunk('IHDR', header),
    chunk('IDAT', data),
    chunk('IEND', Buffer.alloc(0)),
  ]);
}

it('decodes every kind of row', () => {
  const { width, height, bgra } = decodePng(
    png(2, 6, [
      [0, 10, 20, 30, 255, 200, 150, 100, 50],
      [1, 1, 2, 3, 4, 5, 6, 7, 8],
      [2, 250, 250, 250, 0, 1, 1, 1, 1],
      [3, 9, 9, 9, 9, 9, 9, 9, 9],
      [4, 1, 1, 1, 1, 2, 2, 2, 2],
    ]),
  );
  expect([width, height]).toEqual([2, 5]);
  // Each pixel is blue, green, red, alpha. In the fourth row the second red is 9 plus half of 134
  // + 7, rounded down: 79.
  expect([...bgra]).toEqual(
    [
      [30, 20, 10, 255, 100, 150, 200, 50],
      [3, 2, 1, 4, 10, 8, 6, 12],
      [253, 252, 251, 4, 11, 9, 7, 13],
      [135, 135, 134, 11, 82, 81, 79, 21],
      [136, 136, 135, 12, 84, 83, 81, 23],
    ].flat(),
  );
});

it('makes pictures without alpha opaque', () => {
  expect([...decodePng(png(1, 2, [[0, 1, 2, 3]])).bgra]).toEqual([3, 2, 1, 255]);
});
