import { clamp } from '../../shared/clamp.ts';
import type { HorizontalDirection, PanelStartPosition } from '../../shared/windows/pillPosition.ts';
import type { Display, Point, Rect, Size } from '../../shell/index.ts';
import { NOTIFICATION_SIZE, PILL_BASE_SIZE } from './windowConfig.ts';

const PILL_MARGIN = 4;
const NOTIFICATION_MARGIN = 16;

type OnDisplay = Pick<Display, 'workArea'>;

/**
 * Displays of different sizes leave dead space beside the smaller one: a window parked there is invisible although
 * the desktop counts it as on screen.
 */
export function clampToWorkArea(bounds: Rect, { workArea }: OnDisplay): Point {
  return {
    x: clamp(bounds.x, workArea.x, workArea.x + workArea.width - bounds.width),
    y: clamp(bounds.y, workArea.y, workArea.y + workArea.height - bounds.height),
  };
}

const placed = (bounds: Rect, display: OnDisplay): Rect => ({
  ...bounds,
  ...clampToWorkArea(bounds, display),
});

const centredX = ({ workArea }: OnDisplay, width: number) =>
  Math.round(workArea.x + (workArea.width - width) / 2);

/** The start position of a pill of this size. */
export function getMainWindowPosition(
  display: OnDisplay,
  size: Size = PILL_BASE_SIZE,
  position: PanelStartPosition = 'bottom-right',
): Rect {
  const { workArea } = display;
  const x = {
    'bottom-left': workArea.x + PILL_MARGIN,
    center: centredX(display, size.width),
    'bottom-right': workArea.x + workArea.width - size.width - PILL_MARGIN,
  }[position];
  const y = workArea.y + workArea.height - size.height - PILL_MARGIN;
  return placed({ x, y, width: size.width, height: size.height }, display);
}

/** Top centre, where the eye already is when a call starts. */
export function getNotificationPosition(display: OnDisplay): Rect {
  const x = centredX(display, NOTIFICATION_SIZE.width);
  return placed({ x, y: display.workArea.y + NOTIFICATION_MARGIN, ...NOTIFICATION_SIZE }, display);
}

/** The chosen start position decides only a tie, so that a pill dragged across the middle turns round. */
export function resolveHorizontalWindowDirection(
  bounds: Rect,
  { workArea }: OnDisplay,
  preferred: PanelStartPosition = 'bottom-right',
): HorizontalDirection {
  if (preferred === 'center') return 'right';
  const offset = bounds.x + bounds.width / 2 - (workArea.x + workArea.width / 2);
  if (offset === 0) return preferred === 'bottom-left' ? 'left' : 'right';
  return offset < 0 ? 'left' : 'right';
}
