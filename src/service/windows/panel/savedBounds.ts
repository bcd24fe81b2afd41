import { readFile } from 'node:fs/promises';
import type { Rect } from '../../../shell/index.ts';
import { clampToWorkArea } from '../windowPosition.ts';

export interface SavedControlPanelBounds extends Rect {
  maximized: boolean;
  /** How much its page is magnified. */
  zoom: number;
}

/** Null for a missing, unreadable or damaged file: the window then opens at its default size. */
export async function readSavedBounds(path: string): Promise<SavedControlPanelBounds | null> {
  try {
    const { x, y, width, height, maximized, zoom = 1 } = JSON.parse(await readFile(path, 'utf8'));
    const isBounds = [x, y, width, height, zoom].every(Number.isFinite) && typeof maximized === 'boolean';
    return isBounds ? { x, y, width, height, maximized, zoom } : null;
  } catch {
    return null;
  }
}

function sharedArea(a: Rect, b: Rect): number {
  const width = Math.min(a.x + a.width, b.x + b.width) - Math.max(a.x, b.x);
  const height = Math.min(a.y + a.height, b.y + b.height) - Math.max(a.y, b.y);
  return width > 0 && height > 0 ? width * height : 0;
}

/** Wholly inside the work area, and unchanged when it already is. */
export function clampedBounds(bounds: Rect, workArea: Rect): Rect {
  const width = Math.min(bounds.width, workArea.width);
  const height = Math.min(bounds.height, workArea.height);
  return clampToWorkArea({ x: bounds.x, y: bounds.y, width, height }, { workArea });
}

/** On the display that holds most of them. Null when that display is no longer there. */
export function restoredBounds(saved: Rect, workAreas: readonly Rect[]): Rect | null {
  const areas = workAreas.map((workArea) => sharedArea(saved, workArea));
  const largest = Math.max(0, ...areas);
  const workArea = workAreas[areas.indexOf(largest)];
  return largest > 0 && workArea ? clampedBounds(saved, workArea) : null;
}
