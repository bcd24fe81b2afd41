import { inflateSync } from 'node:zlib';

/** Pixels as the display server wants them: blue, green, red, alpha. */
export interface Bitmap {
  width: number;
  height: number;
  bgra: Buffer;
}

/** Decodes the PNGs that the browser writes: eight bits a channel, with or without alpha, not interlaced. */
export function decodePng(png: Buffer): Bitmap {
  const { width, height, channels, compressed } = readChunks(png);
  const pixels = inflateSync(compressed);
  const bgra = Buffer.allocUnsafe(width * height * 4);
  const rowLength = width * channels;
  for (let row = 0; row < height; row++) {
    const start = row * (rowLength + 1) + 1;
    unfilter(pixels, start, rowLength, channels, row > 0);
    copyRow(pixels, start, channels, bgra, row * width * 4, width);
  }
  return { width, height, bgra };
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
      const withAlpha = 6;
      channels = png[body + 9] === withAlpha ? 4 : 3;
    } else if (kind === 'IDAT') {
      parts.push(png.subarray(body, body + length));
    }
    at = body + length + 4;
  }
  return { width, height, channels, compressed: Buffer.concat(parts) };
}

/** Undoes the row's filter in place; the byte before the row names it. */
function unfilter(data: Buffer, start: number, length: number, channels: number, hasRowAbove: boolean): void {
  const filter = data[start - 1];
  const above = start - length - 1;
  const at = (index: number) => data[index] as number;
  switch (filter) {
    case 1:
      for (let i = channels; i < length; i++) data[start + i] = at(start + i) + at(start + i - channels);
      break;
    case 2:
      if (hasRowAbove) for (let i = 0; i < length; i++) data[start + i] = at(start + i) + at(above + i);
      break;
    case 3:
      for (let i = 0; i < length; i++) {
        const left = i >= channels ? at(start + i - channels) : 0;
        const up = hasRowAbove ? at(above + i) : 0;
        data[start + i] = at(start + i) + ((left + up) >> 1);
      }
      break;
    case 4:
      for (let i = 0; i < length; i++) {
        const left = i >= channels ? at(start + i - channels) : 0;
        const up = hasRowAbove ? at(above + i) : 0;
        const upLeft = i >= channels && hasRowAbove ? at(above + i - channels) : 0;
        data[start + i] = at(start + i) + nearestOf(left, up, upLeft);
      }
  }
}

function nearestOf(left: number, up: number, upLeft: number): number {
  const toLeft = Math.abs(up - upLeft);
  const toUp = Math.abs(left - upLeft);
  const toUpLeft = Math.abs(left + up - 2 * upLeft);
  if (toLeft <= toUp && toLeft <= toUpLeft) return left;
  return toUp <= toUpLeft ? up : upLeft;
}

function copyRow(
  from: Buffer,
  start: number,
  channels: number,
  to: Buffer,
  target: number,
  width: number,
): void {
  for (let pixel = 0, source = start, out = target; pixel < width; pixel++, source += channels, out += 4) {
    to[out] = from[source + 2] as number;
    to[out + 1] = from[source + 1] as number;
    to[out + 2] = from[source] as number;
    to[out + 3] = channels === 4 ? (from[source + 3] as number) : 255;
  }
}
