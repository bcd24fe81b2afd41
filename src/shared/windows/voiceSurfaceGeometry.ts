// The surface above the pill, in pixels. The service sizes windows by it and the pages draw by it.

export const ASSISTANT_PANEL_SIZE_LIMITS = {
  /** Preferred size; its proportions are kept when the panel is made smaller or larger. */
  ratioWidth: 442,
  ratioHeight: 538,
  /** Transparent frame, once an axis: a window is its surface plus this. */
  gutter: 24,
  minSurfaceWidth: 360,
  minSurfaceHeight: 152,
  maxSurfaceWidth: 600,
} as const;

export const LIVE_TRANSCRIPT_SURFACE_LIMITS = { minHeight: 152, maxHeight: 538 } as const;

/** How wide a surface may be on a display where it has to keep the panel's proportions. */
export function widestSurface(workArea: { width: number; height: number }): number {
  const { gutter, ratioWidth, ratioHeight } = ASSISTANT_PANEL_SIZE_LIMITS;
  const availableWidth = Math.max(1, workArea.width - gutter);
  const availableHeight = Math.max(1, workArea.height - gutter);
  return Math.max(1, Math.min(availableWidth, Math.floor((availableHeight * ratioWidth) / ratioHeight)));
}
