/*
 * Checks label colours against the palette and picks the colour that the given labels use least.
 */
import { LABEL_COLORS, type LabelColor } from '../bridge/labelRecords.ts';

export const DEFAULT_LABEL_COLOR: LabelColor = 'slate';

export const isLabelColor = (color: unknown): color is LabelColor =>
  LABEL_COLORS.some((known) => known === color);

/** Of equally rare colours, the first of the palette. */
export function pickLeastUsedColor(labels: ReadonlyArray<{ color: string }>): LabelColor {
  const uses = (color: LabelColor) => labels.filter((label) => label.color === color).length;
  // Only a strictly smaller count replaces the best so far, so an empty list gives the palette's
  // first colour.
  return LABEL_COLORS.reduce((best, color) => (uses(color) < uses(best) ? color : best));
}
