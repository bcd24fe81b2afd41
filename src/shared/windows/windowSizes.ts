import { VOICE_PILL_CANCEL, VOICE_PILL_FOOTPRINT } from './pillFootprint.ts';
import { ASSISTANT_PANEL_SIZE_LIMITS } from './voiceSurfaceGeometry.ts';

/** The pill docks 12 px from the window's bottom corner; the rest is room for its glow and tooltip. */
const AT_REST = {
  width: VOICE_PILL_FOOTPRINT.recording.width + VOICE_PILL_CANCEL.gap + VOICE_PILL_CANCEL.size + 74,
  height: VOICE_PILL_FOOTPRINT.idle.height + 80,
};
const { ratioWidth, ratioHeight, gutter } = ASSISTANT_PANEL_SIZE_LIMITS;

/** Named sizes of the pill's window, in pixels. */
export const WINDOW_SIZES = {
  BASE: AT_REST,
  /** The same box as `BASE`: any resize shows one frame of the old picture in the new bounds. */
  RECORDING: AT_REST,
  DICTATION_ERROR: { width: ratioWidth + gutter, height: 112 },
  DICTATION_ERROR_WITH_TRANSCRIPT: { width: ratioWidth + gutter, height: 168 },
  WITH_MENU: { width: 240, height: 280 },
  WITH_TOAST: { width: 400, height: 500 },
  EXPANDED: { width: 400, height: 500 },
  ASSISTANT: { width: ratioWidth + gutter, height: ratioHeight + gutter },
} as const;

export type PillSizeKey = keyof typeof WINDOW_SIZES;
