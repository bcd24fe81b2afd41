import { delay } from '../../shared/async/delay.ts';
import { samePlace } from '../geometry.ts';
import type { Point, Rect, ShellWindow } from '../index.ts';
import { reply, type XServer } from './server.ts';

const FRAME_MS = 16;
const LEFT_BUTTON = 0x100;

/** In the pixels of pages. */
export interface PointerMove {
  start: Point;
  /** From the start. */
  way: Point;
}

/**
 * Each new place of the pointer until its button is up. The window manager can't follow it: the browser holds the
 * pointer from the press on. A busy page tells of the press when the pointer has long left that place.
 */
export async function* trackPointer(
  server: XServer,
  scale: number,
  pressedAt?: Point,
): AsyncGenerator<PointerMove> {
  const pointer = async () => {
    const { rootX, rootY, keyMask } = await reply<{ rootX: number; rootY: number; keyMask: number }>((done) =>
      server.x.QueryPointer(server.root, done),
    );
    return {
      x: Math.round(rootX / scale),
      y: Math.round(rootY / scale),
      isHeld: (keyMask & LEFT_BUTTON) !== 0,
    };
  };
  const start: Point = pressedAt ?? (await pointer());
  for (let last = start, isHeld = true; isHeld; await delay(FRAME_MS)) {
    const now = await pointer();
    isHeld = now.isHeld;
    // A click moves nothing, however soon the pointer leaves after it
    if ((!isHeld && last === start) || samePlace(now, last)) continue;
    last = now;
    yield { start, way: { x: now.x - start.x, y: now.y - start.y } };
  }
}

/** Moves a window with the pointer until the button is up. */
export async function followPointer(
  server: XServer,
  window: ShellWindow,
  scale: number,
  place: (wanted: Rect) => Point = (wanted) => wanted,
): Promise<void> {
  const from = window.getBounds();
  for await (const { way } of trackPointer(server, scale)) {
    if (window.destroyed) return;
    const bounds = window.getBounds();
    const { x, y } = place({ ...bounds, x: from.x + way.x, y: from.y + way.y });
    void window.setBounds({ ...bounds, x, y });
  }
}
