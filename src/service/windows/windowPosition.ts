import { clamp } from '../../shared/clamp.ts';
import type { HorizontalDirection, PillStartPosition } from '../../shared/windows/pillPosition.ts';
import type { Display, Displays, Rect, ShellWindow, Size } from '../../shell/index.ts';
import { NOTIFICATION_SIZE } from './windowConfig.ts';

const PILL_MARGIN = 4;
const NOTIFICATION_MARGIN = 16;

type OnDisplay = Pick<Display, 'workArea'>;

/**
 * Displays of different sizes leave dead space beside the smaller one: a window parked there is invisible although
 * the desktop counts it as on screen.
 */
export function clampToWorkArea(bounds: Rect, { workArea }: OnDisplay): Rect {
  return {
    ...bounds,
    x: clamp(bounds.x, workArea.x, workArea.x + workArea.width - bounds.width),
    y: clamp(bounds.y, workArea.y, workArea.y + workArea.height - bounds.height),
  };
}

/** In the middle of a display, and no larger than it. */
export const centeredBounds = (size: Size, display: OnDisplay): Rect => {
  const { workArea } = display;
  const width = Math.min(size.width, workArea.width);
  const height = Math.min(size.height, workArea.height);
  const y = Math.round(workArea.y + (workArea.height - height) / 2);
  return { x: centredX(display, width), y, width, height };
};

const centredX = ({ workArea }: OnDisplay, width: number) =>
  Math.round(workArea.x + (workArea.width - width) / 2);

/**
 * The display is the one under the window's centre. Near the border of two displays of different sizes, the one under
 * the pointer would allow places where the window is invisible.
 */
export const dragWithinDisplays = (window: ShellWindow, displays: Displays): Promise<void> =>
  window.startDrag((wanted) => {
    const centre = { x: wanted.x + wanted.width / 2, y: wanted.y + wanted.height / 2 };
    return clampToWorkArea(wanted, displays.nearest(centre));
  });

/** The start position of a pill of this size. */
export function getMainWindowPosition(display: OnDisplay, size: Size, position: PillStartPosition): Rect {
  const { workArea } = display;
  const right = workArea.x + workArea.width - size.width - PILL_MARGIN;
  const starts = new Map<string, number>([
    ['bottom-left', workArea.x + PILL_MARGIN],
    ['center', centredX(display, size.width)],
  ]);
  // Stored settings and pages can hold any text
  const x = starts.get(position) ?? right;
  const y = workArea.y + workArea.height - size.height - PILL_MARGIN;
  return clampToWorkArea({ x, y, width: size.width, height: size.height }, display);
}

/** Top centre, where the eye already is when a call starts. */
export function getNotificationPosition(display: OnDisplay): Rect {
  const x = centredX(display, NOTIFICATION_SIZE.width);
  return clampToWorkArea({ x, y: display.workArea.y + NOTIFICATION_MARGIN, ...NOTIFICATION_SIZE }, display);
}

/** The chosen start position decides only a tie, so that a pill dragged across the middle turns round. */
export function resolveHorizontalWindowDirection(
  bounds: Rect,
  { workArea }: OnDisplay,
  preferred: PillStartPosition,
): HorizontalDirection {
  if (preferred === 'center') return 'right';
  const offset = bounds.x + bounds.width / 2 - (workArea.x + workArea.width / 2);
  if (offset === 0) return preferred === 'bottom-left' ? 'left' : 'right';
  return offset < 0 ? 'left' : 'right';
}
