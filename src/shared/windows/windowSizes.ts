import { ASSISTANT_PANEL_SIZE_LIMITS } from './voiceSurfaceGeometry.ts';

const { ratioWidth, ratioHeight, gutter } = ASSISTANT_PANEL_SIZE_LIMITS;

/**
 * Named sizes of the pill's window, in pixels. The pill docks 12 px from the window's bottom corner; the rest is
 * room for its glow and tooltip. These boxes and the pill's own footprints change together.
 */
export const WINDOW_SIZES = {
  BASE: { width: 208, height: 120 },
  /** The same box as `BASE`: any resize shows one frame of the old picture in the new bounds. */
  RECORDING: { width: 208, height: 120 },
  DICTATION_ERROR: { width: ratioWidth + gutter, height: 112 },
  DICTATION_ERROR_WITH_TRANSCRIPT: { width: ratioWidth + gutter, height: 168 },
  WITH_MENU: { width: 240, height: 280 },
  WITH_TOAST: { width: 400, height: 500 },
  EXPANDED: { width: 400, height: 500 },
  ASSISTANT: { width: ratioWidth + gutter, height: ratioHeight + gutter },
} as const;

export type PillSizeKey = keyof typeof WINDOW_SIZES;
