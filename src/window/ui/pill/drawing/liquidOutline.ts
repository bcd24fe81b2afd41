// The pill and its cancel control as one drop of liquid: the outline of two shapes that melt into each other.

import { chainOutlineSegments, type Point, type Segment, smoothLoop } from './outlineLoops.ts';

interface LiquidShapes {
  /** Its top left corner is the origin. */
  pill: { w: number; h: number };
  circle: { cx: number; cy: number; r: number };
}

interface LiquidOptions {
  /** Radius within which the shapes melt together. */
  k?: number;
  /** Step of the grid on which the outline is sampled. */
  cell?: number;
  /** Passes of corner cutting. */
  smooth?: number;
}

interface LiquidOutline {
  /** SVG path, one closed loop for each separate shape. */
  d: string;
  minX: number;
  minY: number;
  width: number;
  height: number;
  loops: number;
}

const BLEND_RADIUS = 24;

const clampToUnit = (value: number) => Math.min(1, Math.max(0, value));

/** The shapes melt together as the control comes out, without a jolt at either end. */
export function liquidBlendRadius(presence: number, k = BLEND_RADIUS): number {
  const share = clampToUnit(presence);
  return k * share * share * (3 - 2 * share);
}

/** Signed distance to both shapes at once; negative inside. */
function distanceField(
  { pill: { w, h }, circle }: LiquidShapes,
  k: number,
): (x: number, y: number) => number {
  const corner = Math.min(w, h) / 2;
  return (x, y) => {
    const qx = Math.abs(x - w / 2) - w / 2 + corner;
    const qy = Math.abs(y - h / 2) - h / 2 + corner;
    const toPill = Math.hypot(Math.max(qx, 0), Math.max(qy, 0)) + Math.min(Math.max(qx, qy), 0) - corner;
    const toCircle = Math.hypot(x - circle.cx, y - circle.cy) - circle.r;
    if (k <= 0) return Math.min(toPill, toCircle);
    const share = clampToUnit(0.5 + (0.5 * (toCircle - toPill)) / k);
    return toCircle * (1 - share) + toPill * share - k * share * (1 - share);
  };
}

type Edges = readonly [from: number, to: number];

/**
 * Which two edges of a cell (0 top, 1 right, 2 bottom, 3 left) the outline joins, by the corners that lie inside:
 * 8 top left, 4 top right, 2 bottom right, 1 bottom left.
 */
const ONE_SEGMENT: Readonly<Record<number, Edges>> = {
  1: [3, 2],
  2: [2, 1],
  3: [3, 1],
  4: [0, 1],
  6: [0, 2],
  7: [3, 0],
  8: [3, 0],
  9: [0, 2],
  11: [0, 1],
  12: [3, 1],
  13: [2, 1],
  14: [3, 2],
};
const ROUND_TOP_LEFT_AND_BOTTOM_RIGHT: readonly Edges[] = [
  [3, 0],
  [2, 1],
];
const ROUND_TOP_RIGHT_AND_BOTTOM_LEFT: readonly Edges[] = [
  [3, 2],
  [0, 1],
];

function segmentsOf(corners: number, isCentreInside: () => boolean): readonly Edges[] {
  const one = ONE_SEGMENT[corners];
  if (one) return [one];
  // Two opposite corners are inside; the centre says whether they belong together
  const isTopRightInside = corners === 5;
  return isTopRightInside === isCentreInside()
    ? ROUND_TOP_LEFT_AND_BOTTOM_RIGHT
    : ROUND_TOP_RIGHT_AND_BOTTOM_LEFT;
}

function crossing(from: Point, to: Point, atFrom: number, atTo: number): Point {
  const share = Math.abs(atFrom - atTo) < 1e-6 ? 0.5 : clampToUnit(atFrom / (atFrom - atTo));
  return [from[0] + (to[0] - from[0]) * share, from[1] + (to[1] - from[1]) * share];
}

interface Grid {
  minX: number;
  minY: number;
  columns: number;
  rows: number;
  cell: number;
}

/** Marching squares. */
function traceOutline(field: (x: number, y: number) => number, grid: Grid): Segment[] {
  const { minX, minY, columns, rows, cell } = grid;
  const pointAt = (index: number): Point => [
    minX + (index % columns) * cell,
    minY + Math.floor(index / columns) * cell,
  ];
  const values = new Float32Array(columns * rows).map((_, index) => field(...pointAt(index)));

  const segments: Segment[] = [];
  for (let topLeft = 0; topLeft < columns * (rows - 1); topLeft += 1) {
    if (topLeft % columns === columns - 1) continue;
    const topRight = topLeft + 1;
    const bottomLeft = topLeft + columns;
    const bottomRight = bottomLeft + 1;
    const inside = (index: number, weight: number) => ((values[index] ?? 0) < 0 ? weight : 0);
    const corners = inside(topLeft, 8) + inside(topRight, 4) + inside(bottomRight, 2) + inside(bottomLeft, 1);
    if (corners === 0 || corners === 15) continue;

    const ends = [
      [topLeft, topRight],
      [topRight, bottomRight],
      [bottomLeft, bottomRight],
      [topLeft, bottomLeft],
    ] as const;
    const crossingOn = (edge: number) => {
      const [from, to] = ends[edge] ?? ends[0];
      return crossing(pointAt(from), pointAt(to), values[from] ?? 0, values[to] ?? 0);
    };
    const [x, y] = pointAt(topLeft);
    for (const [from, to] of segmentsOf(corners, () => field(x + cell / 2, y + cell / 2) < 0)) {
      segments.push([crossingOn(from), crossingOn(to)]);
    }
  }
  return segments;
}

const toPath = (loop: readonly Point[]) =>
  `${loop.map(([x, y], index) => `${index ? 'L' : 'M'} ${x.toFixed(2)} ${y.toFixed(2)}`).join(' ')} Z`;

export function buildLiquidOutlinePath(
  shapes: LiquidShapes,
  { k = BLEND_RADIUS, cell = 2, smooth = 3 }: LiquidOptions = {},
): LiquidOutline {
  const { pill, circle } = shapes;
  const margin = k + cell;
  const minX = Math.min(0, circle.cx - circle.r) - margin;
  const minY = Math.min(0, circle.cy - circle.r) - margin;
  const width = Math.max(pill.w, circle.cx + circle.r) + margin - minX;
  const height = Math.max(pill.h, circle.cy + circle.r) + margin - minY;
  const columns = Math.ceil(width / cell) + 1;
  const rows = Math.ceil(height / cell) + 1;
  const segments = traceOutline(distanceField(shapes, k), { minX, minY, columns, rows, cell });
  const loops = chainOutlineSegments(segments, cell).map((loop) => smoothLoop(loop, smooth));
  return { d: loops.map(toPath).join(' '), minX, minY, width, height, loops: loops.length };
}
