import type { MainWindowInputRegion } from '../../../shared/bridge/windowRecords.ts';
import type { Rect, Size } from '../../../shell/index.ts';

function isInputRegion(value: MainWindowInputRegion): boolean {
  const { viewportWidth, viewportHeight, x, y, width, height } = value;
  return (
    [viewportWidth, viewportHeight, x, y, width, height].every(Number.isFinite) &&
    viewportWidth > 0 &&
    viewportHeight > 0 &&
    width >= 0 &&
    height >= 0
  );
}

/** The page's own pixels in those of its window: displays may be scaled. Null when the page sent no usable region. */
export function toWindowRegion(region: MainWindowInputRegion, window: Size): Rect[] | null {
  if (!isInputRegion(region)) return null;
  if (region.width === 0 || region.height === 0) return [];
  const scaleX = window.width / region.viewportWidth;
  const scaleY = window.height / region.viewportHeight;
  const x = Math.floor(region.x * scaleX);
  const y = Math.floor(region.y * scaleY);
  return [
    {
      x,
      y,
      width: Math.ceil((region.x + region.width) * scaleX) - x,
      height: Math.ceil((region.y + region.height) * scaleY) - y,
    },
  ];
}
