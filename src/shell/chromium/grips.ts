import type { Point, Rect, ShellWindow, Size } from '../index.ts';
import type { Grip } from '../page/frameGrips.ts';
import type { PointerMove } from '../x11/pointer.ts';

/** A hand that only clicks is never quite still. */
const STEADY_PX = 3;
const SMALLEST: Size = { width: 100, height: 100 };

/** The edges opposite the grip stay where they are. */
function pulledBounds(from: Rect, grip: string, way: Point, smallest: Size): Rect {
  const growth = (less: string, more: string, by: number) =>
    grip.includes(more) ? by : grip.includes(less) ? -by : 0;
  const width = Math.max(smallest.width, from.width + growth('w', 'e', way.x));
  const height = Math.max(smallest.height, from.height + growth('n', 's', way.y));
  return {
    x: grip.includes('w') ? from.x + from.width - width : from.x,
    y: grip.includes('n') ? from.y + from.height - height : from.y,
    width,
    height,
  };
}

/** A maximised window comes off at its own size, and hangs from the pointer where it was taken. */
function heldBounds(window: ShellWindow, pointer: Point): Rect {
  const bounds = window.getBounds();
  const { width, height } = window.getNormalBounds();
  return { x: pointer.x - ((pointer.x - bounds.x) * width) / bounds.width, y: bounds.y, width, height };
}

async function move(window: ShellWindow, moves: AsyncIterable<PointerMove>): Promise<void> {
  let from: Rect | undefined;
  for await (const { start, way } of moves) {
    if (!from && Math.hypot(way.x, way.y) < STEADY_PX) continue;
    from ??= heldBounds(window, start);
    const comesOff = window.maximized;
    const moved = window.setBounds({ ...from, x: from.x + way.x, y: from.y + way.y });
    if (comesOff) await moved;
  }
}

/** Does with a window what a window manager does for one with a frame. */
export async function followGrip(
  window: ShellWindow,
  grip: Grip,
  moves: AsyncIterable<PointerMove>,
  smallest = SMALLEST,
): Promise<void> {
  if (window.fullScreen) return;
  if (grip === 'title-twice') return window.maximized ? window.unmaximize() : window.maximize();
  if (grip === 'title') return move(window, moves);
  if (window.maximized) return;
  const from = window.getBounds();
  for await (const { way } of moves) void window.setBounds(pulledBounds(from, grip, way, smallest));
}
