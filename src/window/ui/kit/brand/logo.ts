// The product's drawings. The glyph has its own grid: 457.2 by 478.3 from (8.2, -465.7).

/** An open ring … */
export const GLYPH_RING = {
  d: 'M431.8-242.3A195.6 195.6 0 1 1 252.6-421.5',
  strokeWidth: 74,
  strokeLinecap: 'round',
} as const;
/** … with the accent dot in its gap. */
export const GLYPH_DOT = { cx: 375.1, cy: -364.9, r: 52 } as const;

/** On a grid of 20 units. */
export const AGENT_MARK_PATH =
  'M10 1.9c.5 4.9 3.2 7.6 8.1 8.1c-4.9 .5-7.6 3.2-8.1 8.1c-.5-4.9-3.2-7.6-8.1-8.1c4.9-.5 7.6-3.2 8.1-8.1z';
