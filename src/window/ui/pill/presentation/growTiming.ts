export const VOICE_PILL_GROW_MS = 300;
/** `pillGrowEase` is the same curve for what is animated by hand. */
export const VOICE_PILL_GROW_EASING = 'cubic-bezier(0.2, 0, 0, 1)';
