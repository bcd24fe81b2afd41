/*
 * Decodes the picture once and halves it until its width falls below the smallest, joining the
 * sizes that are not too large, biggest first. A square of 512 pixels gives 128, 64, 32 and 16;
 * 512 and 256 are only steps on the way.
 */
import type { Bitmap } from '../bitmap.ts';
import { decodePng } from '../png.ts';

const LARGEST = 128;
const SMALLEST = 16;

/** In the sizes that panels and window switchers show, as `_NET_WM_ICON` holds them. */
export function windowIcon(png: Uint8Array): Buffer {
  const parts: Buffer[] = [];
  for (let icon = decodePng(Buffer.from(png)); icon.width >= SMALLEST; icon = halved(icon)) {
    if (icon.width <= LARGEST)
      parts.push(Buffer.from(Uint32Array.of(icon.width, icon.height).buffer), icon.bgra);
  }
  return Buffer.concat(parts);
}

/** Each pixel is the mean of four, whose colours count by their alpha. */
function halved({ width, height, bgra }: Bitmap): Bitmap {
  const half = { width: width >> 1, height: height >> 1 };
  const small = Buffer.alloc(half.width * half.height * 4);
  // Byte offsets from the upper left pixel to itself, its right neighbour and the two below.
  const corners = [0, 4, width * 4, width * 4 + 4];
  for (let at = 0; at < small.length; at += 4) {
    const [column, row] = [(at / 4) % half.width, Math.floor(at / 4 / half.width)];
    const first = (2 * row * width + 2 * column) * 4;
    let [blue, green, red, alpha] = [0, 0, 0, 0];
    for (const corner of corners) {
      const from = first + corner;
      const weight = bgra[from + 3] as number;
      blue += weight * (bgra[from] as number);
      green += weight * (bgra[from + 1] as number);
      red += weight * (bgra[from + 2] as number);
      alpha += weight;
    }
    // Four fully transparent pixels have no colour to weigh; the zeros of `alloc` stay, and
    // nothing is divided by zero.
    if (alpha === 0) continue;
    small[at] = Math.round(blue / alpha);
    small[at + 1] = Math.round(green / alpha);
    small[at + 2] = Math.round(red / alpha);
    small[at + 3] = Math.round(alpha / 4);
  }
  return { ...half, bgra: small };
}
