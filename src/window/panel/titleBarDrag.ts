import { DRAG_ZONE, NO_WINDOW_DRAG } from '../../shared/windows/titleBar.ts';
import { bridge } from '../bridge/index.ts';

const DRAG_STRIP_HEIGHT_PX = 48;
/** A mere click must not begin a drag, whose first step would pull a window in that was parked past an edge. */
const DRAG_START_THRESHOLD_PX = 3;

/** Zones count by their rectangles, so one may let clicks through to what lies beneath it. */
function isOnTitleBar({ clientX: x, clientY: y, target }: MouseEvent): boolean {
  if (target instanceof Element && target.closest(NO_WINDOW_DRAG)) return false;
  const zones = [...document.querySelectorAll(DRAG_ZONE)].map((zone) => zone.getBoundingClientRect());
  return (
    y <= DRAG_STRIP_HEIGHT_PX ||
    zones.some(({ left, right, top, bottom }) => x >= left && x <= right && y >= top && y <= bottom)
  );
}

/** For macOS, which moves no transparent window by the regions that its page declares. Answers its end. */
export function followTitleBarDrag(): () => void {
  let origin: { x: number; y: number } | null = null;
  let isDragging = false;
  const end = () => {
    if (isDragging) void bridge.stopControlPanelDrag();
    origin = null;
    isDragging = false;
  };
  const press = (event: MouseEvent) => {
    if (event.button === 0 && isOnTitleBar(event)) origin = { x: event.clientX, y: event.clientY };
  };
  const move = ({ buttons, clientX, clientY }: MouseEvent) => {
    if (!origin || isDragging) return;
    // The button was released outside the window
    if (buttons === 0) return end();
    if (Math.max(Math.abs(clientX - origin.x), Math.abs(clientY - origin.y)) < DRAG_START_THRESHOLD_PX)
      return;
    isDragging = true;
    void bridge.startControlPanelDrag();
  };
  const listening = new AbortController();
  const { signal } = listening;
  addEventListener('pointerdown', press, { capture: true, signal });
  addEventListener('pointermove', move, { capture: true, signal });
  addEventListener('pointerup', end, { capture: true, signal });
  addEventListener('blur', end, { signal });
  return () => {
    listening.abort();
    end();
  };
}
