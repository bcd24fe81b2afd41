// Sizes of the pill's larger surfaces on the display they open on. A window is its surface plus the gutter.
import { clamp } from '../../shared/clamp.ts';
import {
  ASSISTANT_PANEL_SIZE_LIMITS as LIMITS,
  widestSurface,
} from '../../shared/windows/voiceSurfaceGeometry.ts';
import { WINDOW_SIZES } from '../../shared/windows/windowSizes.ts';
import type { Size } from '../../shell/index.ts';

const RATIO = LIMITS.ratioWidth / LIMITS.ratioHeight;
const DICTATION_ERROR_WINDOW_LIMITS = { gutter: LIMITS.gutter, minSurfaceHeight: 88 } as const;

/** Keeps the panel's proportions and fits both axes. */
export function fitAssistantWindowToWorkArea(requested: Size, workArea: Size): Size {
  const maxWidth = Math.min(LIMITS.maxSurfaceWidth, widestSurface(workArea));
  const minWidth = Math.min(LIMITS.minSurfaceWidth, maxWidth);
  const width = clamp(Math.round(requested.width - LIMITS.gutter), minWidth, maxWidth);
  return { width: width + LIMITS.gutter, height: Math.round(width / RATIO) + LIMITS.gutter };
}

/** Pages measure the surface; a measurement that is no number gets the least height. */
function fitContentWindowToWorkArea(
  { gutter, minSurfaceHeight }: { gutter: number; minSurfaceHeight: number },
  surfaceHeight: unknown,
  width: number,
  maxSurfaceHeight: number,
): Size {
  const least = Math.min(minSurfaceHeight, maxSurfaceHeight);
  const wanted = Math.round(Number(surfaceHeight));
  const height = clamp(Number.isFinite(wanted) ? wanted : least, least, maxSurfaceHeight);
  return { width, height: height + gutter };
}

/** The live transcript: never larger than the assistant panel would be here. */
export function fitAssistantContentWindowToWorkArea(surfaceHeight: unknown, workArea: Size): Size {
  const { width, height } = fitAssistantWindowToWorkArea(WINDOW_SIZES.ASSISTANT, workArea);
  return fitContentWindowToWorkArea(LIMITS, surfaceHeight, width, height - LIMITS.gutter);
}

export function fitDictationErrorContentWindowToWorkArea(surfaceHeight: unknown, workArea: Size): Size {
  const { width } = fitAssistantWindowToWorkArea(WINDOW_SIZES.ASSISTANT, workArea);
  const limits = DICTATION_ERROR_WINDOW_LIMITS;
  const maxSurfaceHeight = Math.max(1, workArea.height - limits.gutter);
  const fitted = fitContentWindowToWorkArea(limits, surfaceHeight, width, maxSurfaceHeight);
  return { width, height: Math.min(fitted.height, workArea.height) };
}

export function fitDictationErrorWindowToWorkArea(requestedHeight: number, workArea: Size): Size {
  const { width } = fitAssistantWindowToWorkArea(WINDOW_SIZES.ASSISTANT, workArea);
  return { width, height: clamp(Math.round(requestedHeight), 1, workArea.height) };
}
