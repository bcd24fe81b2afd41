import { delay } from '../../shared/async/delay.ts';
import type { Point, Rect, ShellWindow } from '../index.ts';
import { reply, type XServer } from './server.ts';

const FRAME_MS = 16;
const LEFT_BUTTON = 0x100;

/**
 * Moves a window with the pointer until the button is up. The window manager can't: the browser holds the pointer from
 * the press on.
 */
export async function followPointer(
  server: XServer,
  window: ShellWindow,
  scale: number,
  place: (wanted: Rect) => Point = (wanted) => wanted,
): Promise<void> {
  const pointer = () =>
    reply<{ rootX: number; rootY: number; keyMask: number }>((done) =>
      server.x.QueryPointer(server.root, done),
    );
  const start = await pointer();
  const from = window.getBounds();
  let last: Point = from;
  for (let isHeld = true; isHeld && !window.destroyed; await delay(FRAME_MS)) {
    const now = await pointer();
    isHeld = (now.keyMask & LEFT_BUTTON) !== 0;
    // A click moves nothing, however soon the pointer leaves after it
    if (!isHeld && last === from) return;
    const bounds = window.getBounds();
    const { x, y } = place({
      ...bounds,
      x: from.x + Math.round((now.rootX - start.rootX) / scale),
      y: from.y + Math.round((now.rootY - start.rootY) / scale),
    });
    if (x === last.x && y === last.y) continue;
    void window.setBounds({ ...bounds, x, y });
    last = { x, y };
  }
}
