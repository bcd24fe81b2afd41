// Style sheets get the size at rest from `ui/pill/presentation/pillSizeInStyles.ts`.

/** The pill's two boxes in pixels. */
export const VOICE_PILL_FOOTPRINT = {
  idle: { width: 40, height: 40 },
  recording: { width: 98, height: 36 },
} as const;

/** The cancel control beside the pill. */
export const VOICE_PILL_CANCEL = { size: 28, gap: 8 } as const;
