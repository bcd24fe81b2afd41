/**
 * The pill's two boxes in pixels. Both must fit the window's resting size, with the cancel control beside them, so
 * these figures and that size change together.
 */
export const VOICE_PILL_FOOTPRINT = {
  idle: { width: 40, height: 40 },
  recording: { width: 98, height: 36 },
} as const;

/** The cancel control beside the pill. */
export const VOICE_PILL_CANCEL = { size: 28, gap: 8 } as const;

export const VOICE_PILL_GROW_MS = 300;
/** `pillGrowEase` is the same curve for what is animated by hand. */
export const VOICE_PILL_GROW_EASING = 'cubic-bezier(0.2, 0, 0, 1)';
