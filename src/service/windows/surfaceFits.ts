// Sizes of the pill's larger surfaces on the display they open on. A window is its surface plus the gutter.
import { clamp } from '../../shared/clamp.ts';
import {
  ASSISTANT_PANEL_SIZE_LIMITS as LIMITS,
  widestSurface,
} from '../../shared/windows/voiceSurfaceGeometry.ts';
import { WINDOW_SIZES } from '../../shared/windows/windowSizes.ts';
import type { Size } from '../../shell/index.ts';

const RATIO = LIMITS.ratioWidth / LIMITS.ratioHeight;
const MIN_ERROR_SURFACE_HEIGHT = 88;

/** Keeps the panel's proportions and fits both axes. */
export function fitAssistantWindowToWorkArea(requested: Size, workArea: Size): Size {
  const maxWidth = Math.min(LIMITS.maxSurfaceWidth, widestSurface(workArea));
  const minWidth = Math.min(LIMITS.minSurfaceWidth, maxWidth);
  const width = clamp(Math.round(requested.width - LIMITS.gutter), minWidth, maxWidth);
  return { width: width + LIMITS.gutter, height: Math.round(width / RATIO) + LIMITS.gutter };
}

/** Pages measure the height; a measurement that is no number gets the least one. */
function fitContentHeight(measured: unknown, minHeight: number, maxHeight: number): number {
  const least = Math.min(minHeight, maxHeight);
  const height = Math.round(Number(measured));
  return clamp(Number.isFinite(height) ? height : least, least, maxHeight) + LIMITS.gutter;
}

/** The live transcript: never larger than the assistant panel would be here. */
export function fitAssistantContentWindowToWorkArea(surfaceHeight: unknown, workArea: Size): Size {
  const panel = fitAssistantWindowToWorkArea(WINDOW_SIZES.ASSISTANT, workArea);
  return {
    width: panel.width,
    height: fitContentHeight(surfaceHeight, LIMITS.minSurfaceHeight, panel.height - LIMITS.gutter),
  };
}

export function fitDictationErrorContentWindowToWorkArea(surfaceHeight: unknown, workArea: Size): Size {
  const maxHeight = Math.max(1, workArea.height - LIMITS.gutter);
  const height = fitContentHeight(surfaceHeight, MIN_ERROR_SURFACE_HEIGHT, maxHeight);
  return fitDictationErrorWindowToWorkArea(height, workArea);
}

export function fitDictationErrorWindowToWorkArea(requestedHeight: number, workArea: Size): Size {
  const { width } = fitAssistantWindowToWorkArea(WINDOW_SIZES.ASSISTANT, workArea);
  return { width, height: clamp(Math.round(requestedHeight), 1, workArea.height) };
}
