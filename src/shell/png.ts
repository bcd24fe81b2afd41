import { inflateSync } from 'node:zlib';
import type { Bitmap } from './bitmap.ts';

const WITH_ALPHA = 6;
/** Where red, green, blue and alpha stand in a pixel of the bitmap. */
const PLACES = [2, 1, 0, 3] as const;

/** Decodes PNGs of eight bits a channel, with or without alpha, not interlaced: the browser's frames and our icons. */
export function decodePng(png: Buffer): Bitmap {
  const { width, height, channels, compressed } = readChunks(png);
  const rowLength = width * channels + 1;
  const data = inflateSync(compressed, { chunkSize: Math.max(64, rowLength * height) });
  const pixels = new Uint32Array(width * height);
  for (let row = 0; row < height; row++) {
    const start = row * rowLength;
    const [filter] = data.subarray(start, start + 1);
    const isFrameRow = filter === 2 && channels === 4 && row > 0;
    if (isFrameRow) addRowAbove(data, start + 1, pixels, row * width, width);
    else decodeRow(data, start, channels, new Uint8Array(pixels.buffer), row, width);
  }
  return { width, height, bgra: Buffer.from(pixels.buffer) };
}

function readChunks(png: Buffer) {
  const parts: Buffer[] = [];
  let width = 0;
  let height = 0;
  let channels = 4;
  for (let at = 8; at < png.length; ) {
    const length = png.readUInt32BE(at);
    const kind = png.toString('latin1', at + 4, at + 8);
    const body = at + 8;
    if (kind === 'IHDR') {
      width = png.readUInt32BE(body);
      height = png.readUInt32BE(body + 4);
      channels = png[body + 9] === WITH_ALPHA ? 4 : 3;
    } else if (kind === 'IDAT') {
      parts.push(png.subarray(body, body + length));
    }
    at = body + length + 4;
  }
  return { width, height, channels, compressed: Buffer.concat(parts) };
}

/**
 * The browser stores each row of a frame as its difference to the row above. This runs sixty times a second for every
 * pixel of a moving window, so it adds all four channels at once: without their top bits, which it adds separately, no
 * channel carries into the next.
 */
function addRowAbove(data: Uint8Array, start: number, pixels: Uint32Array, row: number, width: number): void {
  for (let pixel = row, at = start; pixel < row + width; pixel++, at += 4) {
    const change =
      (data[at + 2] as number) |
      ((data[at + 1] as number) << 8) |
      ((data[at] as number) << 16) |
      ((data[at + 3] as number) << 24);
    const above = pixels[pixel - width] as number;
    pixels[pixel] = ((change & 0x7f7f7f7f) + (above & 0x7f7f7f7f)) ^ ((change ^ above) & 0x80808080);
  }
}

/** Any row: its first byte names the neighbours that its values were stored as a difference to. */
function decodeRow(
  data: Uint8Array,
  start: number,
  channels: number,
  out: Uint8Array,
  row: number,
  width: number,
): void {
  const filter = data[start];
  const stride = width * 4;
  for (let pixel = 0; pixel < width; pixel++) {
    const at = row * stride + pixel * 4;
    out[at + 3] = 255;
    for (let channel = 0; channel < channels; channel++) {
      const place = at + (PLACES[channel] as number);
      const left = pixel > 0 ? (out[place - 4] as number) : 0;
      const above = row > 0 ? (out[place - stride] as number) : 0;
      const aboveLeft = pixel > 0 && row > 0 ? (out[place - stride - 4] as number) : 0;
      const value = data[start + 1 + pixel * channels + channel] as number;
      out[place] = value + predicted(filter, left, above, aboveLeft);
    }
  }
}

function predicted(filter: number | undefined, left: number, above: number, aboveLeft: number): number {
  switch (filter) {
    case 1:
      return left;
    case 2:
      return above;
    case 3:
      return (left + above) >> 1;
    case 4:
      return nearest(left + above - aboveLeft, left, above, aboveLeft);
    default:
      return 0;
  }
}

/** The first of the three values that lies closest. */
function nearest(to: number, first: number, second: number, third: number): number {
  const toFirst = Math.abs(to - first);
  const toSecond = Math.abs(to - second);
  const toThird = Math.abs(to - third);
  if (toFirst <= toSecond && toFirst <= toThird) return first;
  return toSecond <= toThird ? second : third;
}
